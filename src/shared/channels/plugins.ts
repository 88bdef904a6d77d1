/** Calls for the plugin center and for updates of the application. */

import { z } from 'zod';
import type { UpdateStatus } from '../config.ts';
import type { PluginActionResult, PluginCenterOverview } from '../plugins.ts';
import { push, request, type, windowRoles } from './row.ts';

/**
 * An id needs at least two parts joined by dots, each starting with a lowercase letter:
 * `builtin.rest-screen` passes, while `builtin` alone or `builtin.2d` fails.
 */
const pluginId = z
  .string()
  .max(160)
  .regex(/^[a-z][a-z0-9-]*(\.[a-z][a-z0-9-]*)+$/);

/**
 * Builds the row for actions that need nothing but a plugin id. The `const` type parameter keeps
 * the method's name as a literal type, so the table still knows `installPlugin` and not just a
 * string.
 */
const pluginAction = <const Method extends string>(method: Method) =>
  request({ roles: ['settings'], method, takes: [pluginId], answers: type<PluginActionResult>() });

/**
 * The settings window alone sends and receives these. The strict object of `plugins:uninstall`
 * refuses unknown keys and a missing `clearData`, so the caller has to decide about the data each
 * time.
 */
export const pluginChannels = {
  'plugins:getOverview': request({
    roles: ['settings'],
    method: 'getPluginCenterOverview',
    answers: type<PluginCenterOverview>(),
  }),
  'plugins:retryHost': request({ roles: ['settings'], method: 'retryPluginHost', answers: type<PluginActionResult>() }),
  'plugins:setEnabled': request({
    roles: ['settings'],
    method: 'setPluginEnabled',
    takes: [pluginId, z.boolean()],
    answers: type<PluginActionResult>(),
  }),
  'plugins:refreshCatalog': request({
    roles: ['settings'],
    method: 'refreshPluginCatalog',
    answers: type<PluginActionResult>(),
  }),
  'plugins:install': pluginAction('installPlugin'),
  'plugins:update': pluginAction('updatePlugin'),
  'plugins:rollback': pluginAction('rollbackPlugin'),
  'plugins:uninstall': request({
    roles: ['settings'],
    method: 'uninstallPlugin',
    takes: [pluginId, z.strictObject({ clearData: z.boolean() })],
    answers: type<PluginActionResult>(),
  }),
  'plugins:overview': push({
    roles: ['settings'],
    method: 'onPluginCenterOverview',
    carries: type<PluginCenterOverview>(),
  }),
};

/**
 * `bridges` narrows who gets the method without changing `roles`. The pet window may send
 * `update:getVersion`, but only the settings bridge has `getAppVersion`; `update:status` names all
 * windows as receivers, yet only two bridges can listen.
 */
export const updateChannels = {
  'update:getVersion': request({
    roles: ['pet', 'settings'],
    bridges: ['settings'],
    method: 'getAppVersion',
    answers: type<string>(),
  }),
  'update:getStatus': request({
    roles: ['pet', 'settings'],
    method: 'getUpdateStatus',
    answers: type<UpdateStatus>(),
  }),
  'update:check': request({ roles: ['settings'], method: 'checkForUpdate' }),
  'update:install': request({ roles: ['pet', 'settings'], method: 'installUpdate' }),
  'update:status': push({
    roles: windowRoles,
    bridges: ['pet', 'settings'],
    method: 'onUpdateStatus',
    carries: type<UpdateStatus>(),
  }),
};

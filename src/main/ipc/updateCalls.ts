/*
 * Ties the four update calls to the app's version and the updater. The handlers ignore their
 * sender and hand back what the call gives, so a promise passes through unawaited.
 */
import type { updateChannels } from '../../shared/channels/plugins.ts';
import type { App } from '../../shell/desktop.ts';
import type { Updater } from '../updater/updater.ts';
import type { HandlersOf } from './registerIpcHandlers.ts';

export function updateCalls(given: {
  app: Pick<App, 'getVersion'>;
  updater: Updater;
}): HandlersOf<typeof updateChannels> {
  const { app, updater } = given;
  return {
    'update:getVersion': () => app.getVersion(),
    'update:getStatus': () => updater.getStatus(),
    'update:check': () => updater.requestUpdateCheck(),
    'update:install': () => updater.install(),
  };
}

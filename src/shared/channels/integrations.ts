/** Calls for WeChat, coding agents, applications and pets in other programs. */

import { z } from 'zod';
import type { AgentActionResult, AgentRuntimeOverview } from '../agentRuntime.ts';
import type { ApplicationActionResult, ApplicationRuntimeOverview } from '../applicationRuntime.ts';
import type { NativePetActionResult, NativePetOverview } from '../nativePets.ts';
import { petPackageId, trimmed } from '../schemas.ts';
import { agentRuntimeIds, agentSourceIds, nativePetTargets, wechatConsentVersion } from '../values.ts';
import type { WechatExperimentStatus, WechatPairingResult, WechatQrCode } from '../wechat.ts';
import { push, request, type } from './row.ts';

/**
 * The literal accepts exactly the current version. When wechatConsentVersion changes, a page that
 * still sends the former value is rejected before pairing can begin or restart.
 */
const wechatConsent = z.strictObject({ consentVersion: z.literal(wechatConsentVersion) });

/**
 * The code stays a string, so leading zeros survive: '0042' arrives as '0042'. Letters, signs and
 * inner spaces fail. It is optional because a poll may have no code to pass on.
 */
const wechatPollRequest = z.strictObject({
  verifyCode: trimmed(1, 12).regex(/^\d+$/).optional(),
});

/**
 * Beginning and restarting both need consent and answer with a QR code type, while polling and
 * stopping use the plain pairing result. This table has no push row, so the settings page learns
 * of progress by polling. The default on the poll request lets it call
 * pollWechatExperimentPairing() without an argument, and the handler then receives {}.
 */
export const wechatChannels = {
  'wechatExperiment:getStatus': request({
    roles: ['settings'],
    method: 'getWechatExperimentStatus',
    answers: type<WechatExperimentStatus>(),
  }),
  'wechatExperiment:beginPairing': request({
    roles: ['settings'],
    method: 'beginWechatExperimentPairing',
    takes: [wechatConsent],
    answers: type<WechatPairingResult<WechatQrCode>>(),
  }),
  'wechatExperiment:restartPairing': request({
    roles: ['settings'],
    method: 'restartWechatExperimentPairing',
    takes: [wechatConsent],
    answers: type<WechatPairingResult<WechatQrCode>>(),
  }),
  'wechatExperiment:pollPairing': request({
    roles: ['settings'],
    method: 'pollWechatExperimentPairing',
    takes: [wechatPollRequest.default({})],
    answers: type<WechatPairingResult>(),
  }),
  'wechatExperiment:stopLocalConnection': request({
    roles: ['settings'],
    method: 'stopWechatExperimentLocalConnection',
    answers: type<WechatPairingResult>(),
  }),
};

/**
 * Builds the rows that differ only in channel and method. Method is a type parameter so that the
 * exact name survives: page APIs take their member names from it, and a plain string there would
 * lose the separate members. The one argument is an id from agentRuntimeIds, so the same row
 * serves every runtime in that list.
 */
const agentAction = <const Method extends string>(method: Method) =>
  request({ roles: ['settings'], method, takes: [z.enum(agentRuntimeIds)], answers: type<AgentActionResult>() });

/**
 * The request, the refresh and the push all carry AgentRuntimeOverview, so a page can handle the
 * three in the same way. The pet may read and follow the overview, but the actions are for
 * settings only. Two actions are written out because their argument differs: open takes an id from
 * agentSourceIds, not agentRuntimeIds, and installDshWebPet takes a pet package id. An id that is
 * valid for install is therefore checked against another list by open.
 */
export const agentRuntimeChannels = {
  'agentRuntime:getOverview': request({
    roles: ['settings', 'pet'],
    method: 'getAgentRuntimeOverview',
    answers: type<AgentRuntimeOverview>(),
  }),
  'agentRuntime:refreshDiscovery': request({
    roles: ['settings'],
    method: 'refreshAgentRuntimeDiscovery',
    answers: type<AgentRuntimeOverview>(),
  }),
  'agentRuntime:install': agentAction('installAgentRuntime'),
  'agentRuntime:update': agentAction('updateAgentRuntime'),
  'agentRuntime:resume': agentAction('resumeAgentRuntime'),
  'agentRuntime:pause': agentAction('pauseAgentRuntime'),
  'agentRuntime:uninstall': agentAction('uninstallAgentRuntime'),
  'agentRuntime:selfTest': agentAction('selfTestAgentRuntime'),
  'agentRuntime:previewPet': agentAction('previewAgentRuntimePet'),
  'agentRuntime:open': request({
    roles: ['settings'],
    method: 'openAgentRuntime',
    takes: [z.enum(agentSourceIds)],
    answers: type<AgentActionResult>(),
  }),
  'agentRuntime:installDshWebPet': request({
    roles: ['settings'],
    method: 'installDshWebPet',
    takes: [petPackageId],
    answers: type<AgentActionResult>(),
  }),
  'agentRuntime:overview': push({
    roles: ['pet', 'settings'],
    method: 'onAgentRuntimeOverview',
    carries: type<AgentRuntimeOverview>(),
  }),
};

/**
 * Unlike the agent helper, this one has no takes, so the method accepts no argument and the
 * application is fixed by the row itself. installVscodeIntegration() is the complete call.
 */
const applicationAction = <const Method extends string>(method: Method) =>
  request({ roles: ['settings'], method, answers: type<ApplicationActionResult>() });

/**
 * Each of the seven applications has five rows: install, update, uninstall, self-test and open. As
 * no id is passed, supporting another application means adding its own five rows, each with a
 * method name not used elsewhere in the settings API. Channel and method names do not always
 * match: applicationRuntime:openBrowser is called as openBrowserExtensions. Pages use the method
 * name, so renaming a channel leaves them alone, while renaming a method breaks their calls.
 */
export const applicationRuntimeChannels = {
  'applicationRuntime:getOverview': request({
    roles: ['settings', 'pet'],
    method: 'getApplicationRuntimeOverview',
    answers: type<ApplicationRuntimeOverview>(),
  }),
  'applicationRuntime:refreshDiscovery': request({
    roles: ['settings'],
    method: 'refreshApplicationRuntimeDiscovery',
    answers: type<ApplicationRuntimeOverview>(),
  }),
  'applicationRuntime:installVscode': applicationAction('installVscodeIntegration'),
  'applicationRuntime:updateVscode': applicationAction('updateVscodeIntegration'),
  'applicationRuntime:uninstallVscode': applicationAction('uninstallVscodeIntegration'),
  'applicationRuntime:selfTestVscode': applicationAction('selfTestVscodeIntegration'),
  'applicationRuntime:openVscode': applicationAction('openVscode'),
  'applicationRuntime:installJetbrains': applicationAction('installJetbrainsIntegration'),
  'applicationRuntime:updateJetbrains': applicationAction('updateJetbrainsIntegration'),
  'applicationRuntime:uninstallJetbrains': applicationAction('uninstallJetbrainsIntegration'),
  'applicationRuntime:selfTestJetbrains': applicationAction('selfTestJetbrainsIntegration'),
  'applicationRuntime:openJetbrains': applicationAction('openJetbrains'),
  'applicationRuntime:installTerminal': applicationAction('installTerminalIntegration'),
  'applicationRuntime:updateTerminal': applicationAction('updateTerminalIntegration'),
  'applicationRuntime:uninstallTerminal': applicationAction('uninstallTerminalIntegration'),
  'applicationRuntime:selfTestTerminal': applicationAction('selfTestTerminalIntegration'),
  'applicationRuntime:openTerminal': applicationAction('openTerminal'),
  'applicationRuntime:installBrowser': applicationAction('installBrowserIntegration'),
  'applicationRuntime:updateBrowser': applicationAction('updateBrowserIntegration'),
  'applicationRuntime:uninstallBrowser': applicationAction('uninstallBrowserIntegration'),
  'applicationRuntime:selfTestBrowser': applicationAction('selfTestBrowserIntegration'),
  'applicationRuntime:openBrowser': applicationAction('openBrowserExtensions'),
  'applicationRuntime:installObsidian': applicationAction('installObsidianIntegration'),
  'applicationRuntime:updateObsidian': applicationAction('updateObsidianIntegration'),
  'applicationRuntime:uninstallObsidian': applicationAction('uninstallObsidianIntegration'),
  'applicationRuntime:selfTestObsidian': applicationAction('selfTestObsidianIntegration'),
  'applicationRuntime:openObsidian': applicationAction('openObsidian'),
  'applicationRuntime:installBlender': applicationAction('installBlenderIntegration'),
  'applicationRuntime:updateBlender': applicationAction('updateBlenderIntegration'),
  'applicationRuntime:uninstallBlender': applicationAction('uninstallBlenderIntegration'),
  'applicationRuntime:selfTestBlender': applicationAction('selfTestBlenderIntegration'),
  'applicationRuntime:openBlender': applicationAction('openBlender'),
  'applicationRuntime:installWps': applicationAction('installWpsIntegration'),
  'applicationRuntime:updateWps': applicationAction('updateWpsIntegration'),
  'applicationRuntime:uninstallWps': applicationAction('uninstallWpsIntegration'),
  'applicationRuntime:selfTestWps': applicationAction('selfTestWpsIntegration'),
  'applicationRuntime:openWps': applicationAction('openWps'),
  'applicationRuntime:overview': push({
    roles: ['pet', 'settings'],
    method: 'onApplicationRuntimeOverview',
    carries: type<ApplicationRuntimeOverview>(),
  }),
};

/**
 * Covers the actions that need nothing but a package id. Rows with a second argument or another
 * answer type are written out in the table.
 */
const nativePetAction = <const Method extends string>(method: Method) =>
  request({ roles: ['settings'], method, takes: [petPackageId], answers: type<NativePetActionResult>() });

/**
 * The package id is optional for the overview, so getNativePetOverview() and
 * getNativePetOverview(id) both compile, and the handler must cope with undefined. Confirm takes
 * the package first and the target second. Reveal answers with an overview and not an action
 * result, which is why it does not use the helper. No row here is a push, so a page that wants a
 * newer overview has to ask for it.
 */
export const nativePetChannels = {
  'nativePet:getOverview': request({
    roles: ['settings'],
    method: 'getNativePetOverview',
    takes: [petPackageId.optional()],
    answers: type<NativePetOverview>(),
  }),
  'nativePet:installAndActivate': nativePetAction('installAndActivateNativePet'),
  'nativePet:restore': nativePetAction('restoreNativePet'),
  'nativePet:confirm': request({
    roles: ['settings'],
    method: 'confirmNativePetVisible',
    takes: [petPackageId, z.enum(nativePetTargets)],
    answers: type<NativePetActionResult>(),
  }),
  'nativePet:revealLocal': request({
    roles: ['settings'],
    method: 'revealNativePetPackage',
    takes: [petPackageId],
    answers: type<NativePetOverview>(),
  }),
  'nativePet:exportWeb': nativePetAction('exportNativePetWebAsset'),
};

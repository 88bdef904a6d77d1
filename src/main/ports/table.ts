/**
 * Everything that windows, tray and other features may ask of a feature that can be switched off. What is not in this
 * table cannot be called.
 */

import { z } from 'zod';
import type { AgentRuntimeOverview } from '../../shared/agentRuntime.ts';
import type {
  ApplicationActionResult,
  ApplicationRuntimeId,
  ApplicationRuntimeOverview,
} from '../../shared/applicationRuntime.ts';
import type { ChatSendRequest } from '../../shared/channels/conversation.ts';
import {
  type ChatSendResult,
  type ConversationDeleteResult,
  type ConversationSource,
  type HistoryClearResult,
  type HistoryDisableAndClearResult,
  type HistoryModeResult,
  maxChatTextChars,
  type TemporaryFallbackResult,
} from '../../shared/conversation.ts';
import type { InteractionPackRegistry } from '../../shared/interactionPacks.ts';
import type { NativePetActionResult } from '../../shared/nativePets.ts';
import type { DesktopArchiveResult } from '../../shared/petWindow.ts';
import type { PluginActionResult } from '../../shared/plugins.ts';
import type { ProactivePrompt, ProactiveUiBusy, TapReply } from '../../shared/proactive.ts';
import type { RestScreenState } from '../../shared/restScreen.ts';
import { archiveFolderName, petPackageId, restScreenPreferences, trimmed, uuid } from '../../shared/schemas.ts';
import { type Language, maxArchiveItems, nativePetTargets, type ShortcutWorks } from '../../shared/values.ts';
import {
  chatSendResult,
  conversationDeleteResult,
  conversationDraftResult,
  conversationEvent,
  conversationListPage,
  conversationSnapshot,
  conversationTitle,
  exportMetadata,
  historyClearResult,
  historyDisableAndClearResult,
  historyModeResult,
  historyStorageStatus,
  messagePage,
  temporaryFallbackResult,
} from './answers/chat.ts';
import { absolutePath } from './answers/check.ts';
import { archiveResult, restScreenState } from './answers/desktop.ts';
import { bareFileName, nativePetOverview, nativePetResult } from './answers/nativePets.ts';
import {
  deliveryActionResult,
  reminderBypassResult,
  reminderDeleteResult,
  reminderDeliveriesResult,
  reminderDeliveryEvent,
  reminderEvent,
  reminderInterpretationResult,
  reminderPageResult,
  reminderResult,
} from './answers/reminders.ts';
import { wechatQrResult, wechatResult, wechatStatus } from './answers/wechat.ts';
import { type Awaitable, type MethodsOf, type Operation, own, passes, reports } from './row.ts';

/**
 * Unit for `maxBytes` in the `lends` columns, which count bytes: 2 ** 20 is 1,048,576.
 * `exportMarkdown` multiplies it by 16, so its grant carries a limit of 16,777,216 bytes, and
 * `exportWebAsset` multiplies it by 128, which gives 134,217,728. A change of this value moves
 * both limits at once, while a change for one export belongs in the factor of its own row. The
 * limit of `archiveDroppedItems` is a plain 1 and does not depend on it.
 */
const mebibyte = 2 ** 20;
/**
 * One check for the text of `send`, `sendFromChannel`, `introduce` and `authorizeChatSend`, so a
 * text is held to the same bounds when it is authorized as when it is sent. If these rows had
 * separate checks, a text could be authorized and then refused by `send`. `holdArguments` puts the
 * output of the check into the request, not the argument as it was given. None of the four rows
 * has a `refusal`, so a text that fails raises a `TypeError` with the message of this check.
 * `interpret` is not covered: its check comes out of its page call.
 */
const chatText = trimmed(1, maxChatTextChars);

/** Refuses a name with blanks around it. `archiveFolderName` would trim it without a word. */
const exactFolderName = z.string().refine((name) => archiveFolderName.safeParse(name).data === name);

/**
 * Shared `needs` of the three rows that send something to the model: `send`, `introduce` and
 * `sendFromChannel`. The last one spreads the list into a new array and adds
 * 'conversation.bridge', so it needs three permissions where the others need two. An entry added
 * here is therefore demanded by all three rows. `as const` keeps the entries as literal types
 * instead of widening them to `string`, and makes the list readonly, so a row that needs more has
 * to build its own array as `sendFromChannel` does.
 */
const modelPermissions = ['model.invoke', 'network.declared-origin'] as const;
/**
 * Shared `needs` of `setMode`, `useTemporaryFallback`, `disablePreservingHistory` and
 * `disableAndClear`. `clearAll` and `deleteConversation` name 'safe-storage' alone, without the
 * right to write host configuration, so they must not be moved to this list just because they also
 * touch the history: that would make them demand a permission they do without today.
 * `disableAndClear` shows the other side: it clears like `clearAll`, but it also disables, and so
 * takes both entries.
 */
const historyPermissions = ['host-config.write', 'safe-storage'] as const;

/** The windows that can propose a reminder. Only the window that proposed one can confirm it. */
const reminderOwners = ['pet', 'chat'] as const;
/**
 * The union 'pet' | 'chat', taken from the array so that the type and the running check cannot
 * drift apart: `authorizeChatSend` uses the type in its signature and the same array in `z.enum`.
 * A window added to the array is accepted by both at once. The rows that name 'owner' in `takes`,
 * such as `confirm`, do not read this array. For them `checksOf` builds the enum from the `roles`
 * of the page call, so a new window has to be entered in those channels as well.
 */
export type ReminderOwner = (typeof reminderOwners)[number];

/**
 * A row without columns, which fits the five actions because a row does not hold its own name:
 * `ask` finds the method by the key under which the row stands. With no `missing` column, a call
 * throws while the feature does not offer the operation. With neither `holds` nor `call`,
 * `checksOf` returns an empty record. The signature exists only as a type and leaves no trace in
 * the object. The five keys share this single object, so a column added here applies to all of
 * them; an action that needs its own column needs its own row.
 */
const onApplication = own<(application: ApplicationRuntimeId) => Awaitable<ApplicationActionResult>>();
/**
 * The actions that take an application's id, kept apart from `operations` so that their names can
 * be used without `refreshDiscovery` and `subscribe`. The table spreads them into
 * `applicationRuntime`, where they become ordinary operations: the key `install` turns into a
 * handle that calls `ask('applicationRuntime', feature, 'install', given)`. A key added here
 * therefore also adds a method to that feature's port. The spread comes last in its group, so a
 * key that repeats one written above it would replace that row.
 */
export const applicationActions = {
  install: onApplication,
  update: onApplication,
  uninstall: onApplication,
  selfTest: onApplication,
  open: onApplication,
};

/**
 * The outer keys name features, the inner ones their operations, and `createFeatureHandles` builds
 * one method for each inner key. `ask` tests whether the key `missing` is present, not its value:
 * with the feature off, `recordUserChat` has `missing: undefined` and quietly returns undefined,
 * while `createDraft` has no such key and throws. In `holds`, the order of keys is the order of
 * arguments. '...' must stay last, because `readArguments` returns once it has read it, and its
 * strict object would refuse fields not yet taken out. `satisfies` checks the rows without
 * widening them, which `MethodsOf` needs to recover each signature.
 */
export const operations = {
  conversation: {
    isAvailable: own<() => boolean>({ missing: false }),
    isBusy: own<() => boolean>({ missing: false }),
    hasActiveProvider: own<() => boolean>({ missing: false }),
    subscribe: reports('conversation:event', conversationEvent),
    subscribeAvailability: reports('conversation:availability'),

    openWindow: passes('window:openConversation', { asks: 'open-window', needs: ['window.manage'] }),
    getSnapshot: passes('conversation:getSnapshot', { asks: 'get-snapshot', answers: conversationSnapshot }),
    listConversations: passes('conversation:list', { asks: 'list', answers: conversationListPage }),
    getMessages: passes('conversation:getMessages', { asks: 'get-messages', answers: messagePage }),
    createDraft: passes('conversation:create', { asks: 'create-draft', answers: conversationDraftResult }),
    send: own<
      (
        text: string,
        options?: Pick<ChatSendRequest, 'conversationId' | 'proactivePromptId'>,
      ) => Awaitable<ChatSendResult>
    >({
      asks: 'send',
      holds: {
        text: chatText,
        '...': z
          .strictObject({ conversationId: uuid.optional(), proactivePromptId: uuid.optional() })
          .refine(({ conversationId, proactivePromptId }) => !conversationId || !proactivePromptId, '对话发送目标冲突'),
      },
      needs: modelPermissions,
      answers: chatSendResult,
    }),
    sendFromChannel: own<
      (
        text: string,
        options: { source: Exclude<ConversationSource, 'desktop'>; conversationId?: string },
      ) => Awaitable<ChatSendResult>
    >({
      asks: 'send-channel',
      holds: {
        text: chatText,
        '...': z.strictObject({ source: z.literal('wechat', '对话通道来源无效'), conversationId: uuid.optional() }),
      },
      needs: [...modelPermissions, 'conversation.bridge'],
      answers: chatSendResult,
    }),
    introduce: own<(prompt: string) => Awaitable<ChatSendResult>>({
      asks: 'introduce',
      holds: { prompt: chatText },
      needs: modelPermissions,
      answers: chatSendResult,
    }),
    cancel: passes('conversation:cancel', { asks: 'cancel', holds: { requestId: uuid }, answers: z.boolean() }),
    /** Null for a title that cannot be decrypted. Throws for a conversation that does not exist. */
    getConversationTitle: own<(conversationId: string) => Awaitable<string | null>>({
      asks: 'get-title',
      holds: { conversationId: uuid },
      answers: conversationTitle,
    }),
    deleteConversation: own<(conversationId: string) => Awaitable<ConversationDeleteResult>>({
      asks: 'delete',
      holds: { conversationId: uuid },
      needs: ['safe-storage'],
      answers: conversationDeleteResult,
    }),

    getStorageStatus: passes('conversation:getStorageStatus', {
      asks: 'get-storage-status',
      answers: historyStorageStatus,
    }),
    setMode: passes('conversation:setMode', {
      asks: 'set-mode',
      needs: historyPermissions,
      answers: historyModeResult,
    }),
    clearAll: own<() => Awaitable<HistoryClearResult>>({
      asks: 'clear-all',
      needs: ['safe-storage'],
      answers: historyClearResult,
    }),
    useTemporaryFallback: own<() => Awaitable<TemporaryFallbackResult>>({
      asks: 'temporary-fallback',
      needs: historyPermissions,
      answers: temporaryFallbackResult,
    }),
    disablePreservingHistory: own<() => Awaitable<HistoryModeResult>>({
      asks: 'disable',
      needs: historyPermissions,
      answers: historyModeResult,
    }),
    disableAndClear: own<() => Awaitable<HistoryDisableAndClearResult>>({
      asks: 'disable-and-clear',
      needs: historyPermissions,
      answers: historyDisableAndClearResult,
    }),

    getExportMetadata: own<(conversationId: string) => Awaitable<{ suggestedFileName: string }>>({
      asks: 'export-metadata',
      holds: { conversationId: uuid },
      answers: exportMetadata,
    }),
    exportMarkdown: own<(conversationId: string, destination: string) => Awaitable<void>>({
      asks: 'export-markdown',
      holds: { conversationId: uuid, destination: absolutePath },
      refusal: '对话导出目标无效',
      lends: { path: 'destination', grant: 'destinationGrantId', mode: 'write', maxBytes: 16 * mebibyte },
      needs: ['filesystem.user-selected', 'user-export'],
    }),
  },

  desktopArchive: {
    archiveDroppedItems: own<
      (request: { folderName: string; sourcePaths: string[] }) => Awaitable<DesktopArchiveResult>
    >({
      asks: 'archive',
      holds: {
        '...': z.strictObject({
          folderName: exactFolderName,
          sourcePaths: z.array(absolutePath).min(1).max(maxArchiveItems),
        }),
      },
      refusal: '桌面收纳请求无效',
      // Files are moved, not read, so the smallest limit is enough.
      lends: { path: 'sourcePaths', grant: 'sourceGrantIds', mode: 'read', maxBytes: 1 },
      answers: archiveResult,
      // Ties the answer to its request: the same folder, and each path accounted for as moved or
      // failed. For five paths, 3 moved and 2 failed fit, while 3 and 1 do not, since one path
      // would be left without an outcome. The names can be compared exactly because
      // `exactFolderName` has already refused a name that trimming would change. The request must
      // be the one that still holds `sourcePaths`: `exchangeFiles` takes that field out when it
      // puts in `sourceGrantIds`, and reading its length would then throw.
      fits: ({ folderName, movedCount, failedCount }, request) =>
        folderName === request.folderName && movedCount + failedCount === request.sourcePaths.length,
    }),
    setFolderName: passes('desktop:setArchiveFolderName', {
      sets: true,
      holds: { folderName: exactFolderName },
      refusal: '桌面收纳目录名无效',
    }),
  },

  interactionPacks: {
    registrySnapshot: own<() => Awaitable<InteractionPackRegistry>>(),
    isEnabled: own<() => Awaitable<boolean>>({ asks: 'get-enabled', answers: z.boolean() }),
    setEnabled: passes('pet:setTossEnabled', {
      sets: true,
      holds: { enabled: z.boolean() },
      refusal: '趣味互动开关无效',
    }),
  },

  restScreen: {
    /** Whether it covers the displays, or is about to. All windows of the pet stay hidden then. */
    isUp: own<() => boolean>({ missing: false }),
    shortcutWorks: own<() => ShortcutWorks>({ missing: 'always' }),
    toggle: own<() => Awaitable<RestScreenState>>({ asks: 'toggle', answers: restScreenState }),
    exit: passes('restScreen:exit', { asks: 'exit', answers: restScreenState }),
    setPreferences: passes('restScreen:setPreferences', {
      sets: true,
      holds: { '...': restScreenPreferences },
      refusal: '陪伴休息屏偏好无效',
    }),
  },

  proactiveCompanion: {
    nextTapReply: own<(language: Language) => Awaitable<TapReply | null>>({ missing: null }),
    setRoutineRemindersEnabled: passes('proactive:setEnabled', {
      sets: true,
      holds: { enabled: z.boolean() },
      refusal: '日常提醒开关无效',
    }),
    dismissPrompt: passes('proactive:dismiss', { missing: false }),
    setFeedback: passes('proactive:setFeedback', {
      takes: ['promptId', 'feedback'],
      missing: { ok: false, changed: false, feedback: null },
    }),
    /** The page reports this only when it changes, perhaps before the feature runs. */
    setUiBusy: own<(flags: ProactiveUiBusy) => Awaitable<void>>({ missing: undefined, always: true }),
    recordUserChat: own<(promptId?: string) => void>({ missing: undefined }),
    peekPrompt: own<(promptId: string) => ProactivePrompt | null>({ missing: null }),
    consumePrompt: own<(promptId: string) => void>({ missing: undefined }),
  },

  personalReminders: {
    isAvailable: own<() => boolean>({ missing: false }),
    interpret: passes('reminders:interpret', {
      takes: ['text', 'owner'],
      asks: 'interpret',
      answers: reminderInterpretationResult,
      // Without reminders every text is ordinary chat.
      missing: { ok: true, interpretation: { kind: 'no_match' } },
    }),
    updateProposal: passes('reminders:updateProposal', {
      takes: ['input', 'owner'],
      asks: 'update-proposal',
      answers: reminderInterpretationResult,
    }),
    confirm: passes('reminders:confirm', {
      takes: ['proposalId', 'owner'],
      asks: 'confirm',
      answers: reminderResult,
    }),
    // The proposal's card can be closed after the reminders were switched off.
    discardProposal: passes('reminders:discardProposal', {
      takes: ['proposalId', 'owner'],
      missing: false,
      asks: 'discard-proposal',
      answers: z.boolean(),
    }),
    grantBypass: passes('reminders:bypass', {
      takes: ['proposalId', 'owner'],
      asks: 'grant-bypass',
      answers: reminderBypassResult,
    }),
    /** Whether a text may be sent as chat, or has to be proposed as a reminder first. A token works once. */
    authorizeChatSend: own<(text: string, owner: ReminderOwner, bypassToken?: string) => Awaitable<boolean>>({
      missing: true,
      asks: 'authorize-chat-send',
      holds: { text: chatText, owner: z.enum(reminderOwners), bypassToken: uuid.optional() },
      answers: z.boolean(),
    }),

    listReminders: passes('reminders:list', { asks: 'list', answers: reminderPageResult }),
    createReminder: passes('reminders:create', { asks: 'create', answers: reminderResult }),
    updateReminder: passes('reminders:update', { asks: 'update', answers: reminderResult }),
    cancelReminder: passes('reminders:cancel', { asks: 'cancel', answers: reminderResult }),
    deleteReminder: passes('reminders:delete', { asks: 'delete', answers: reminderDeleteResult }),

    listDeliveries: passes('reminders:deliveries', {
      missing: { ok: true, items: [] },
      asks: 'list-deliveries',
      answers: reminderDeliveriesResult,
    }),
    completeDelivery: passes('reminders:completeDelivery', {
      takes: ['occurrenceId'],
      asks: 'complete-delivery',
      answers: deliveryActionResult('completed'),
    }),
    snoozeDelivery: passes('reminders:snoozeDelivery', {
      takes: ['occurrenceId'],
      asks: 'snooze-delivery',
      answers: deliveryActionResult('snoozed'),
    }),
    cancelDelivery: passes('reminders:cancelDelivery', {
      takes: ['occurrenceId'],
      asks: 'cancel-delivery',
      answers: deliveryActionResult('cancelled'),
    }),
    /** Whether a reminder is due, or will be soon. The pet does not start other topics then. */
    hasPersonalReminderConflict: own<() => boolean>({
      missing: false,
      asks: 'has-conflict',
      atOnce: true,
      answers: z.boolean(),
    }),

    setNotificationPreviewEnabled: own<(enabled: boolean) => Awaitable<void>>({
      sets: true,
      holds: { notificationPreviewEnabled: z.boolean() },
      refusal: '提醒通知预览设置无效',
    }),
    subscribeReminderEvents: reports('reminders:event', reminderEvent),
    // The pet's page asks for the due reminders again: there are none while the plugin is off.
    subscribeDeliveryEvents: reports('reminders:deliveryEvent', reminderDeliveryEvent, {
      revision: 1,
      type: 'queue-changed',
    }),
  },

  wechat: {
    isAvailable: own<() => boolean>({ missing: false }),
    getStatus: passes('wechatExperiment:getStatus', { asks: 'get-status', answers: wechatStatus }),
    beginPairing: passes('wechatExperiment:beginPairing', { asks: 'begin-pairing', answers: wechatQrResult }),
    restartPairing: passes('wechatExperiment:restartPairing', { asks: 'restart-pairing', answers: wechatQrResult }),
    pollPairing: passes('wechatExperiment:pollPairing', { asks: 'poll-pairing', answers: wechatResult }),
    stopLocalConnection: passes('wechatExperiment:stopLocalConnection', {
      asks: 'stop-local-connection',
      answers: wechatResult,
    }),
  },

  nativePet: {
    overview: passes('nativePet:getOverview', {
      asks: 'overview',
      holds: { petId: petPackageId.optional() },
      looks: true,
      answers: nativePetOverview,
    }),
    installAndActivate: passes('nativePet:installAndActivate', {
      asks: 'install-and-activate',
      holds: { petId: petPackageId },
      needs: ['host-config.write'],
      answers: nativePetResult,
    }),
    restore: passes('nativePet:restore', {
      asks: 'restore',
      holds: { petId: petPackageId },
      needs: ['host-config.write'],
      answers: nativePetResult,
    }),
    /** The user confirms that the pet appears in that program. */
    confirm: passes('nativePet:confirm', {
      asks: 'confirm',
      holds: { petId: petPackageId, surface: z.enum(nativePetTargets) },
      needs: ['storage.namespaced'],
      answers: nativePetResult,
    }),
    exportWebAsset: own<(petId: string, destination: string) => Awaitable<NativePetActionResult>>({
      asks: 'export-web-asset',
      holds: { petId: petPackageId, destination: absolutePath },
      lends: { path: 'destination', grant: 'destinationGrantId', mode: 'write', maxBytes: 128 * mebibyte },
      needs: ['filesystem.user-selected', 'user-export'],
      answers: nativePetResult,
    }),
    localPackageDirectory: own<(petId: string) => Awaitable<string>>({
      asks: 'local-package-directory',
      holds: { petId: petPackageId },
      answers: absolutePath,
    }),
    suggestedWebFileName: own<(petId: string) => Awaitable<string>>({
      asks: 'suggested-web-file-name',
      holds: { petId: petPackageId },
      answers: bareFileName,
    }),
  },

  /** The user's coding agents. */
  agentRuntime: {
    /** Looks again for installed agents, and tells the listeners unless `emit` is false. */
    refreshDiscovery: own<(emit?: boolean) => Awaitable<AgentRuntimeOverview>>(),
    subscribe: reports('agentRuntime:overview'),
    install: passes('agentRuntime:install'),
    update: passes('agentRuntime:update'),
    resume: passes('agentRuntime:resume'),
    pause: passes('agentRuntime:pause'),
    uninstall: passes('agentRuntime:uninstall'),
    selfTest: passes('agentRuntime:selfTest'),
    previewPetFeedback: passes('agentRuntime:previewPet'),
    open: passes('agentRuntime:open'),
    installDshWebPet: passes('agentRuntime:installDshWebPet'),
  },

  /** The user's applications. */
  applicationRuntime: {
    refreshDiscovery: own<(emit?: boolean) => Awaitable<ApplicationRuntimeOverview>>(),
    subscribe: reports('applicationRuntime:overview'),
    ...applicationActions,
  },

  plugins: {
    overview: passes('plugins:getOverview'),
    subscribe: reports('plugins:overview'),
    retryHost: passes('plugins:retryHost'),
    setPluginEnabled: passes('plugins:setEnabled'),
    refreshPluginCatalog: passes('plugins:refreshCatalog'),
    installPlugin: passes('plugins:install'),
    updatePlugin: passes('plugins:update'),
    rollbackPlugin: passes('plugins:rollback'),
    uninstallPlugin: own<(pluginId: string, clearData: boolean) => Awaitable<PluginActionResult>>(),
  },
} satisfies Record<string, Record<string, Operation>>;

/**
 * Taken from the keys of the table, so a new group there becomes a feature name without a second
 * list to maintain. `FeatureHandles` then requires a port for the new name, which
 * `createFeatureHandles` supplies from the same keys. `Features` and `AnsweringFeatures` have
 * optional entries, so the compiler does not report a name that has no feature behind it. Its
 * handle still exists: `ask` receives undefined for the feature, and returns the row's `missing`
 * answer or throws a `FeatureUnavailableError` with the text that `featureFailures` holds for that
 * name.
 */
export type FeatureName = keyof typeof operations;

/** The methods of one feature. */
export type Port<Name extends FeatureName> = MethodsOf<(typeof operations)[Name]>;

/** All features. Callers use a feature the same way whether it runs at the moment or not. */
export type FeatureHandles = { readonly [Name in FeatureName]: Port<Name> };

/**
 * Everything that the windows, the tray and other features may ask of a feature
 * that can be switched off. What is not in this table does not exist.
 */

import type { AgentRuntimeOverview } from '../../shared/agentRuntime.ts';
import type {
  ApplicationActionResult,
  ApplicationRuntimeId,
  ApplicationRuntimeOverview,
} from '../../shared/applicationRuntime.ts';
import type { ChatSendRequest } from '../../shared/channels/conversation.ts';
import type {
  ChatSendResult,
  ConversationDeleteResult,
  ConversationSource,
  HistoryClearResult,
  HistoryDisableAndClearResult,
  HistoryModeResult,
  TemporaryFallbackResult,
} from '../../shared/conversation.ts';
import type { InteractionPackRegistry } from '../../shared/interactionPacks.ts';
import type { NativePetActionResult } from '../../shared/nativePets.ts';
import type { DesktopArchiveResult } from '../../shared/petWindow.ts';
import type { PluginActionResult } from '../../shared/plugins.ts';
import type { ProactivePrompt, ProactiveUiBusy, TapReply } from '../../shared/proactive.ts';
import type { RestScreenState } from '../../shared/restScreen.ts';
import type { Language } from '../../shared/values.ts';
import { type Awaitable, type Method, type Operation, own, passes, reports } from './row.ts';

/** The window that made a reminder's proposal; only there it can be confirmed. */
export type ReminderOwner = 'pet' | 'chat';

const onApplication = own<(application: ApplicationRuntimeId) => Awaitable<ApplicationActionResult>>();
export const applicationActions = {
  install: onApplication,
  update: onApplication,
  uninstall: onApplication,
  selfTest: onApplication,
  open: onApplication,
};

export const operations = {
  conversation: {
    isAvailable: own<() => boolean>({ missing: false }),
    isBusy: own<() => boolean>({ missing: false }),
    hasActiveProvider: own<() => boolean>({ missing: false }),
    subscribe: reports('conversation:event'),
    subscribeAvailability: reports('conversation:availability'),

    openWindow: passes('window:openConversation'),
    getSnapshot: passes('conversation:getSnapshot'),
    listConversations: passes('conversation:list'),
    getMessages: passes('conversation:getMessages'),
    createDraft: passes('conversation:create'),
    send: own<
      (
        text: string,
        options?: Pick<ChatSendRequest, 'conversationId' | 'proactivePromptId'>,
      ) => Awaitable<ChatSendResult>
    >(),
    sendFromChannel:
      own<
        (
          text: string,
          options: { source: Exclude<ConversationSource, 'desktop'>; conversationId?: string },
        ) => Awaitable<ChatSendResult>
      >(),
    introduce: own<(prompt: string) => Awaitable<ChatSendResult>>(),
    cancel: passes('conversation:cancel'),
    /** None when it cannot be read. Throws for a conversation that does not exist. */
    getConversationTitle: own<(conversationId: string) => Awaitable<string | null>>(),
    deleteConversation: own<(conversationId: string) => Awaitable<ConversationDeleteResult>>(),

    getStorageStatus: passes('conversation:getStorageStatus'),
    setMode: passes('conversation:setMode'),
    clearAll: own<() => Awaitable<HistoryClearResult>>(),
    useTemporaryFallback: own<() => Awaitable<TemporaryFallbackResult>>(),
    disablePreservingHistory: own<() => Awaitable<HistoryModeResult>>(),
    disableAndClear: own<() => Awaitable<HistoryDisableAndClearResult>>(),

    getExportMetadata: own<(conversationId: string) => Awaitable<{ suggestedFileName: string }>>(),
    exportMarkdown: own<(conversationId: string, destination: string) => Awaitable<void>>(),
  },

  desktopArchive: {
    archiveDroppedItems:
      own<(request: { folderName: string; sourcePaths: string[] }) => Awaitable<DesktopArchiveResult>>(),
    setFolderName: passes('desktop:setArchiveFolderName'),
  },

  interactionPacks: {
    registrySnapshot: own<() => Awaitable<InteractionPackRegistry>>(),
    isEnabled: own<() => Awaitable<boolean>>(),
    setEnabled: passes('pet:setTossEnabled'),
  },

  restScreen: {
    /** Whether it covers the displays, or is about to. Nothing of the pet's shows itself then. */
    isUp: own<() => boolean>({ missing: false }),
    toggle: own<() => Awaitable<RestScreenState>>(),
    exit: passes('restScreen:exit'),
    setPreferences: passes('restScreen:setPreferences'),
  },

  proactiveCompanion: {
    nextTapReply: own<(language: Language) => Awaitable<TapReply | null>>({ missing: null }),
    setRoutineRemindersEnabled: passes('proactive:setEnabled'),
    dismissPrompt: passes('proactive:dismiss', { missing: false }),
    setFeedback: passes('proactive:setFeedback', {
      takes: ['promptId', 'feedback'],
      missing: { ok: false, changed: false, feedback: null },
    }),
    setUiBusy: own<(flags: ProactiveUiBusy) => Awaitable<void>>({ missing: undefined }),
    recordUserChat: own<(promptId?: string) => void>({ missing: undefined }),
    peekPrompt: own<(promptId: string) => ProactivePrompt | null>({ missing: null }),
    consumePrompt: own<(promptId: string) => void>({ missing: undefined }),
  },

  personalReminders: {
    isAvailable: own<() => boolean>({ missing: false }),
    interpret: passes('reminders:interpret', {
      takes: ['text', 'owner'],
      // Without reminders every text is ordinary chat.
      missing: { ok: true, interpretation: { kind: 'no_match' } },
    }),
    updateProposal: passes('reminders:updateProposal', { takes: ['input', 'owner'] }),
    confirm: passes('reminders:confirm', { takes: ['proposalId', 'owner'] }),
    // Its card can be left also after the reminders have gone.
    discardProposal: passes('reminders:discardProposal', { takes: ['proposalId', 'owner'], missing: false }),
    grantBypass: passes('reminders:bypass', { takes: ['proposalId', 'owner'] }),
    /** Whether a text may go out as chat. A token counts once. */
    authorizeChatSend: own<(text: string, owner: ReminderOwner, bypassToken?: string) => Awaitable<boolean>>({
      missing: true,
    }),

    listReminders: passes('reminders:list'),
    createReminder: passes('reminders:create'),
    updateReminder: passes('reminders:update'),
    cancelReminder: passes('reminders:cancel'),
    deleteReminder: passes('reminders:delete'),

    listDeliveries: passes('reminders:deliveries'),
    completeDelivery: passes('reminders:completeDelivery', { takes: ['occurrenceId'] }),
    snoozeDelivery: passes('reminders:snoozeDelivery', { takes: ['occurrenceId'] }),
    cancelDelivery: passes('reminders:cancelDelivery', { takes: ['occurrenceId'] }),
    /** A reminder waits or will soon: the pet does not speak of other things now. */
    hasPersonalReminderConflict: own<() => boolean>({ missing: false }),

    setNotificationPreviewEnabled: own<(enabled: boolean) => Awaitable<void>>(),
    subscribeReminderEvents: reports('reminders:event'),
    subscribeDeliveryEvents: reports('reminders:deliveryEvent'),
  },

  wechat: {
    isAvailable: own<() => boolean>({ missing: false }),
    getStatus: passes('wechatExperiment:getStatus'),
    beginPairing: passes('wechatExperiment:beginPairing'),
    restartPairing: passes('wechatExperiment:restartPairing'),
    pollPairing: passes('wechatExperiment:pollPairing'),
    stopLocalConnection: passes('wechatExperiment:stopLocalConnection'),
  },

  nativePet: {
    overview: passes('nativePet:getOverview'),
    installAndActivate: passes('nativePet:installAndActivate'),
    restore: passes('nativePet:restore'),
    /** The user has seen the pet there. */
    confirm: passes('nativePet:confirm'),
    exportWebAsset: own<(petId: string, destination: string) => Awaitable<NativePetActionResult>>(),
    localPackageDirectory: own<(petId: string) => Awaitable<string>>(),
    suggestedWebFileName: own<(petId: string) => Awaitable<string>>(),
  },

  /** The user's coding agents. */
  agentRuntime: {
    /** Looks again at what is installed and, unless told otherwise, tells the listeners. */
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

export type FeatureName = keyof typeof operations;

type MethodOf<Row> = Row extends Operation<infer Signature extends Method> ? Signature : never;

/** One feature as everybody reaches it. */
export type Port<Name extends FeatureName> = {
  [Operation in keyof (typeof operations)[Name]]: MethodOf<(typeof operations)[Name][Operation]>;
};

/** What callers are told while a feature is not there. */
export const unavailable: Record<FeatureName, string> = {
  conversation: '对话中心运行时不可用',
  desktopArchive: '桌面收纳运行时不可用',
  interactionPacks: '趣味互动运行时不可用',
  restScreen: '陪伴休息屏运行时不可用',
  proactiveCompanion: '主动陪伴运行时不可用',
  personalReminders: '个人提醒运行时不可用',
  wechat: '微信实验运行时不可用',
  nativePet: '此功能未运行',
  agentRuntime: '此功能未运行',
  applicationRuntime: '此功能未运行',
  plugins: '此功能未运行',
};

/** The features as everybody reaches them. Whether one runs at the moment makes no difference to how it is asked. */
export type FeatureHandles = { readonly [Name in FeatureName]: Port<Name> };

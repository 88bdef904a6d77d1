/**
 * What the windows, the tray and other features may ask of a feature that can
 * be switched off. Who answers, the feature itself or a plugin that holds it,
 * makes no difference to them. A feature that does not run throws, or answers
 * as if nothing were there.
 */

import type { AgentActionResult, AgentRuntimeOverview } from '../shared/agentRuntime.ts';
import type {
  ApplicationActionResult,
  ApplicationRuntimeId,
  ApplicationRuntimeOverview,
} from '../shared/applicationRuntime.ts';
import type {
  ReminderDraft,
  ReminderListRequest,
  ReminderProposalUpdateRequest,
  ReminderRevisionRef,
  ReminderUpdateRequest,
} from '../shared/channels/companion.ts';
import type {
  ChatSendRequest,
  ConversationListRequest,
  HistoryModeRequest,
  MessagePageRequest,
} from '../shared/channels/conversation.ts';
import type { WechatConsent, WechatPollRequest } from '../shared/channels/integrations.ts';
import type {
  ChatSendResult,
  ConversationDeleteResult,
  ConversationDraftResult,
  ConversationEvent,
  ConversationListPage,
  ConversationSnapshot,
  ConversationSource,
  HistoryClearResult,
  HistoryDisableAndClearResult,
  HistoryModeResult,
  HistoryStorageStatus,
  MessagePage,
  TemporaryFallbackResult,
} from '../shared/conversation.ts';
import type { Off } from '../shared/emitter.ts';
import type { InteractionPackRegistry } from '../shared/interactionPacks.ts';
import type { NativePetActionResult, NativePetOverview } from '../shared/nativePets.ts';
import type { DesktopArchiveResult } from '../shared/petWindow.ts';
import type { PluginActionResult, PluginCenterOverview } from '../shared/plugins.ts';
import type {
  ProactiveFeedback,
  ProactiveFeedbackResult,
  ProactivePrompt,
  ProactiveUiBusy,
  TapReply,
} from '../shared/proactive.ts';
import type {
  ReminderBypassGrant,
  ReminderDelivery,
  ReminderDeliveryEvent,
  ReminderEvent,
  ReminderInterpretation,
  ReminderListItem,
  ReminderListPage,
  ReminderResult,
} from '../shared/reminders.ts';
import type { RestScreenState } from '../shared/restScreen.ts';
import type {
  AgentRuntimeId,
  AgentSourceId,
  Language,
  NativePetTarget,
  RestScreenPreferences,
} from '../shared/values.ts';
import type { WechatExperimentStatus, WechatPairingResult, WechatQrCode } from '../shared/wechat.ts';

/**
 * Lets a feature answer at once or later. Callers should await the answer, which works for both; a
 * method declared without it can be relied on to answer directly, or to give a promise where it
 * says so.
 */
type Awaitable<Value> = Value | Promise<Value>;

export interface DesktopArchivePort {
  /**
   * A refused drop does not reject. The archive reports it in the result through errorCode and
   * failedCount, so a caller has to look there.
   */
  archiveDroppedItems(request: { folderName: string; sourcePaths: string[] }): Awaitable<DesktopArchiveResult>;
  /**
   * A drop carries its own folder name, so a new name set here does not redirect one that already
   * waits in the queue.
   */
  setFolderName(name: string): Awaitable<void>;
}

/**
 * Toggling and leaving both answer with a state, so a caller can go by that and need not keep
 * track itself.
 */
export interface RestScreenPort {
  toggle(): Awaitable<RestScreenState>;
  exit(): Awaitable<RestScreenState>;
  setPreferences(preferences: RestScreenPreferences): Awaitable<void>;
}

export interface InteractionPacksPort {
  registrySnapshot(): Awaitable<InteractionPackRegistry>;
  /**
   * Must be awaited before it is tested: a promise counts as true in a condition, whatever it will
   * answer.
   */
  isEnabled(): Awaitable<boolean>;
  setEnabled(enabled: boolean): Awaitable<void>;
}

export interface ProactiveCompanionPort {
  /**
   * Null is an ordinary answer, so the caller needs something to do without a reply.
   */
  nextTapReply(language: Language): Awaitable<TapReply | null>;
  setRoutineRemindersEnabled(enabled: boolean): Awaitable<void>;
  dismissPrompt(promptId: string): Awaitable<boolean>;
  setFeedback(promptId: string, feedback: ProactiveFeedback | null): Awaitable<ProactiveFeedbackResult>;
  setUiBusy(flags: ProactiveUiBusy): Awaitable<void>;
  /**
   * This and the next two answer directly. A caller can look at a prompt and consume it in one go,
   * with no other code running in between.
   */
  recordUserChat(promptId?: string): void;
  peekPrompt(promptId: string): ProactivePrompt | null;
  consumePrompt(promptId: string): void;
}

/** The window that made a proposal; only there it can be confirmed. */
export type ReminderOwner = 'pet' | 'chat';

/**
 * A text goes through interpret, which leads to a proposal that can be changed, confirmed or
 * discarded by its id. The owner is passed at every one of these steps and has to stay the same.
 * The methods for stored reminders further down take no owner.
 */
export interface PersonalRemindersPort {
  isAvailable(): boolean;
  interpret(text: string, owner: ReminderOwner): Awaitable<ReminderResult<{ interpretation: ReminderInterpretation }>>;
  /**
   * Answers in the same form as interpret, so a window can show a changed proposal just as it
   * showed the first one.
   */
  updateProposal(
    request: ReminderProposalUpdateRequest,
    owner: ReminderOwner,
  ): Awaitable<ReminderResult<{ interpretation: ReminderInterpretation }>>;
  /**
   * Answers like createReminder, so what follows a new reminder can be shared by both ways.
   */
  confirm(proposalId: string, owner: ReminderOwner): Awaitable<ReminderResult<{ reminder: ReminderListItem }>>;
  /**
   * Yes or no, without a reason, unlike the neighbours that answer with a ReminderResult.
   */
  discardProposal(proposalId: string, owner: ReminderOwner): Awaitable<boolean>;
  grantBypass(proposalId: string, owner: ReminderOwner): Awaitable<ReminderResult<{ grant: ReminderBypassGrant }>>;
  /** Whether a text may go out as chat. A token counts once. */
  authorizeChatSend(text: string, owner: ReminderOwner, bypassToken?: string): Awaitable<boolean>;

  listReminders(request?: ReminderListRequest): Awaitable<ReminderResult<{ page: ReminderListPage }>>;
  createReminder(draft: ReminderDraft): Awaitable<ReminderResult<{ reminder: ReminderListItem }>>;
  updateReminder(request: ReminderUpdateRequest): Awaitable<ReminderResult<{ reminder: ReminderListItem }>>;
  /**
   * Cancelling and deleting take a reference to a revision and not a bare id, so the caller must
   * have read the reminder before.
   */
  cancelReminder(reminder: ReminderRevisionRef): Awaitable<ReminderResult<{ reminder: ReminderListItem }>>;
  deleteReminder(reminder: ReminderRevisionRef): Awaitable<ReminderResult<{ reminderId: string }>>;

  /**
   * Deliveries are addressed by the id of the occurrence, not of the reminder. Both are strings,
   * so the compiler does not notice when they are mixed up.
   */
  listDeliveries(): Awaitable<ReminderResult<{ items: ReminderDelivery[] }>>;
  completeDelivery(occurrenceId: string): Awaitable<ReminderResult<{ status: 'completed' }>>;
  /**
   * Takes no length of time, so a caller cannot choose how long the snooze lasts.
   */
  snoozeDelivery(occurrenceId: string): Awaitable<ReminderResult<{ status: 'snoozed' }>>;
  cancelDelivery(occurrenceId: string): Awaitable<ReminderResult<{ status: 'cancelled' }>>;
  /** A reminder waits or will soon: the pet does not speak of other things now. */
  hasPersonalReminderConflict(): Awaitable<boolean>;

  setNotificationPreviewEnabled(enabled: boolean): Awaitable<void>;
  /**
   * Reminders and their deliveries are reported separately. A listener to both gets two Off values
   * and has to keep both.
   */
  subscribeReminderEvents(listener: (event: ReminderEvent) => void): Off;
  subscribeDeliveryEvents(listener: (event: ReminderDeliveryEvent) => void): Off;
}

export interface ConversationPort {
  /**
   * These three answer directly, so they can be asked in a plain condition, for instance just
   * before sending.
   */
  isAvailable(): boolean;
  isBusy(): boolean;
  hasActiveProvider(): boolean;
  subscribe(listener: (event: ConversationEvent) => void): Off;
  /**
   * Nothing here promises a first call with the present value, so ask isAvailable as well when
   * subscribing.
   */
  subscribeAvailability(listener: (available: boolean) => void): Off;

  openWindow(): Awaitable<void>;
  getSnapshot(): Awaitable<ConversationSnapshot>;
  listConversations(request?: ConversationListRequest): Awaitable<ConversationListPage>;
  getMessages(request: MessagePageRequest): Awaitable<MessagePage>;
  createDraft(): Awaitable<ConversationDraftResult>;
  send(
    text: string,
    options?: Pick<ChatSendRequest, 'conversationId' | 'proactivePromptId'>,
  ): Awaitable<ChatSendResult>;
  /**
   * A channel must name its source, and 'desktop' does not compile here. send has no source among
   * its options, so the two cannot be exchanged by accident.
   */
  sendFromChannel(
    text: string,
    options: { source: Exclude<ConversationSource, 'desktop'>; conversationId?: string },
  ): Awaitable<ChatSendResult>;
  introduce(prompt: string): Awaitable<ChatSendResult>;
  /**
   * Wants the id of the request, not of the conversation; both are strings and easily confused.
   */
  cancel(requestId: string): Awaitable<boolean>;
  /** None when it cannot be read. Throws for a conversation that does not exist. */
  getConversationTitle(conversationId: string): Awaitable<string | null>;
  deleteConversation(conversationId: string): Awaitable<ConversationDeleteResult>;

  getStorageStatus(): Awaitable<HistoryStorageStatus>;
  setMode(request: HistoryModeRequest): Awaitable<HistoryModeResult>;
  clearAll(): Awaitable<HistoryClearResult>;
  useTemporaryFallback(): Awaitable<TemporaryFallbackResult>;
  /**
   * Answers in the form of setMode, while disableAndClear has a result type of its own. A caller
   * that offers both must handle two forms.
   */
  disablePreservingHistory(): Awaitable<HistoryModeResult>;
  disableAndClear(): Awaitable<HistoryDisableAndClearResult>;

  getExportMetadata(conversationId: string): Awaitable<{ suggestedFileName: string }>;
  /**
   * Gives no result, so a failed export can show itself only as an error, which the caller has to
   * catch. The destination is the caller's choice; getExportMetadata just suggests a file name for
   * it.
   */
  exportMarkdown(conversationId: string, destination: string): Awaitable<void>;
}

export interface WechatExperimentPort {
  isAvailable(): boolean;
  getStatus(): Awaitable<WechatExperimentStatus>;
  /**
   * Consent is an argument here and again when pairing is restarted, so it has to be at hand both
   * times.
   */
  beginPairing(consent: WechatConsent): Awaitable<WechatPairingResult<WechatQrCode>>;
  restartPairing(consent: WechatConsent): Awaitable<WechatPairingResult<WechatQrCode>>;
  /**
   * There is no subscription in this port: the caller learns how pairing goes by asking again.
   */
  pollPairing(request: WechatPollRequest): Awaitable<WechatPairingResult>;
  stopLocalConnection(): Awaitable<WechatPairingResult>;
}

export interface NativePetPort {
  overview(petId?: string): Awaitable<NativePetOverview>;
  installAndActivate(petId: string): Awaitable<NativePetActionResult>;
  restore(petId: string): Awaitable<NativePetActionResult>;
  /** The user has seen the pet there. */
  confirm(petId: string, surface: NativePetTarget): Awaitable<NativePetActionResult>;
  /**
   * The caller chooses the destination, for which suggestedWebFileName has a proposal. Unlike
   * exportMarkdown this one answers with a result, which has to be looked at.
   */
  exportWebAsset(petId: string, destination: string): Awaitable<NativePetActionResult>;
  /**
   * Answers with the bare path, so there is no room for an error code: a failure has to be thrown.
   */
  localPackageDirectory(petId: string): Awaitable<string>;
  suggestedWebFileName(petId: string): Awaitable<string>;
}

/** The user's coding agents. */
export interface AgentRuntimePort {
  /** Looks again at what is installed and, unless told otherwise, tells the listeners. */
  refreshDiscovery(emit?: boolean): Promise<AgentRuntimeOverview>;
  /**
   * The port has no plain getter. A first overview comes from refreshDiscovery, later ones through
   * the listener.
   */
  subscribe(listener: (overview: AgentRuntimeOverview) => void): Off;
  install(runtime: AgentRuntimeId): Awaitable<AgentActionResult>;
  update(runtime: AgentRuntimeId): Awaitable<AgentActionResult>;
  resume(runtime: AgentRuntimeId): Awaitable<AgentActionResult>;
  pause(runtime: AgentRuntimeId): Awaitable<AgentActionResult>;
  uninstall(runtime: AgentRuntimeId): Awaitable<AgentActionResult>;
  selfTest(runtime: AgentRuntimeId): Awaitable<AgentActionResult>;
  previewPetFeedback(runtime: AgentRuntimeId): Awaitable<AgentActionResult>;
  /**
   * Takes a source id, whereas the actions above take a runtime id.
   */
  open(target: AgentSourceId): Awaitable<AgentActionResult>;
  installDshWebPet(petId: string): Awaitable<AgentActionResult>;
}

/**
 * The one list of actions: the type below and the methods of ApplicationRuntimePort are derived
 * from it. An entry added here demands a method of that name from whoever implements the port;
 * 'open', for example, becomes open(application). It also exists at run time, so names can be
 * checked against it.
 */
export const applicationActions = ['install', 'update', 'uninstall', 'selfTest', 'open'] as const;
export type ApplicationAction = (typeof applicationActions)[number];

/** The user's applications. */
export type ApplicationRuntimePort = {
  refreshDiscovery(emit?: boolean): Promise<ApplicationRuntimeOverview>;
  subscribe(listener: (overview: ApplicationRuntimeOverview) => void): Off;
} & Record<ApplicationAction, (application: ApplicationRuntimeId) => Awaitable<ApplicationActionResult>>;

export interface PluginCenterPort {
  /**
   * Answers directly, while the actions below always give a promise, so then and catch can be used
   * on them without await.
   */
  overview(): PluginCenterOverview;
  subscribe(listener: (overview: PluginCenterOverview) => void): Off;
  retryHost(): Promise<PluginActionResult>;
  setPluginEnabled(pluginId: string, enabled: boolean): Promise<PluginActionResult>;
  refreshPluginCatalog(): Promise<PluginActionResult>;
  installPlugin(pluginId: string): Promise<PluginActionResult>;
  updatePlugin(pluginId: string): Promise<PluginActionResult>;
  rollbackPlugin(pluginId: string): Promise<PluginActionResult>;
  /**
   * clearData has no default, so whoever uninstalls has to decide what happens to the plugin's
   * data.
   */
  uninstallPlugin(pluginId: string, clearData: boolean): Promise<PluginActionResult>;
}

/** The features as everybody reaches them. One that is missing is not there at all in this run. */
export interface FeatureHandles {
  /**
   * Being there does not mean running. A caller first allows for a missing handle, then, where the
   * port has isAvailable, asks that too.
   */
  conversation?: ConversationPort;
  desktopArchive?: DesktopArchivePort;
  restScreen?: RestScreenPort;
  interactionPacks?: InteractionPacksPort;
  proactiveCompanion?: ProactiveCompanionPort;
  personalReminders?: PersonalRemindersPort;
  wechat?: WechatExperimentPort;
  nativePet?: NativePetPort;
  agentRuntime?: AgentRuntimePort;
  applicationRuntime?: ApplicationRuntimePort;
  plugins?: PluginCenterPort;
}

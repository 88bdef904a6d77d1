/**
 * What the features answer, as checks. A plugin stands between them and who
 * asks, and nothing passes that is not exactly what it should be.
 */

import { basename, isAbsolute } from 'node:path';
import { z } from 'zod';
import {
  type ChatSendResult,
  type ConversationDeleteResult,
  type ConversationDraftResult,
  type ConversationEvent,
  type ConversationListPage,
  type ConversationSnapshot,
  conversationSources,
  type HistoryClearResult,
  type HistoryDisableAndClearResult,
  type HistoryModeResult,
  type HistoryStorageStatus,
  type MessagePage,
  maxChatTextChars,
  messageRoles,
  messageStatuses,
  type TemporaryFallbackResult,
} from '../../shared/conversation.ts';
import { appErrorCodes, desktopArchiveErrorCodes, wechatErrorCodes } from '../../shared/errors.ts';
import { type NativePetActionResult, type NativePetOverview, nativePetErrorCodes } from '../../shared/nativePets.ts';
import type { DesktopArchiveResult } from '../../shared/petWindow.ts';
import {
  proactiveCategories,
  proactiveMoments,
  proactiveSourceKinds,
  proactiveSources,
} from '../../shared/proactive.ts';
import {
  type ReminderBypassGrant,
  type ReminderDelivery,
  type ReminderDeliveryEvent,
  type ReminderEvent,
  type ReminderInterpretation,
  type ReminderListItem,
  type ReminderListPage,
  type ReminderResult,
  reminderRecurrences,
  reminderStatuses,
} from '../../shared/reminders.ts';
import type { RestScreenState } from '../../shared/restScreen.ts';
import { recordId, uuid } from '../../shared/schemas.ts';
import {
  chatHistoryModes,
  nativePetInstallStates,
  nativePetSelectionStates,
  nativePetTargets,
  nativePetVerificationStates,
  supportedLanguages,
} from '../../shared/values.ts';
import type { WechatExperimentStatus, WechatPairingResult, WechatQrCode } from '../../shared/wechat.ts';

/** One shape for a type, however it was put together. */
type Flat<Value> = Value extends object ? { [Key in keyof Value]: Flat<Value[Key]> } : Value;
/**
 * True only for identical types. The compiler relates two such generic functions only if their
 * conditional types match, so `{ a?: string }` and `{ a: string }` differ even though one is
 * assignable to the other. `Flat` comes first because `{ a: string } & { b: string }` would
 * otherwise not count as `{ a: string; b: string }`.
 */
type Same<One, Two> =
  (<Any>() => Any extends Flat<One> ? 1 : 2) extends <Any>() => Any extends Flat<Two> ? 1 : 2 ? true : false;

/** A check for exactly this record: a field too few or too many, or one that is optional only here, does not compile. */
const checks =
  <Record>() =>
  <Schema extends z.ZodType>(schema: Same<z.output<Schema>, Record> extends true ? Schema : never) =>
    schema as z.ZodType<Record>;

/**
 * Whole numbers from 0, so -1 and 1.5 fail. It also checks numeric timestamps such as `updatedAt`.
 */
const count = z.int().min(0);
/**
 * The text must name its offset: an ending of `Z` or `+08:00` passes, a local time without one
 * fails.
 */
const time = z.iso.datetime({ offset: true });
const ok = z.literal(true);

/**
 * A detail of 4097 characters makes the whole payload invalid; nothing is shortened here.
 */
const errorPayload = z.strictObject({
  code: z.enum(appErrorCodes),
  params: z.record(z.string(), z.union([z.string(), z.number()])).optional(),
  detail: z.string().max(4096).optional(),
});
/**
 * Strict, so a failure that also carries fields of a success, such as a snapshot, matches neither
 * side of the unions below.
 */
const failure = z.strictObject({ ok: z.literal(false), error: errorPayload });

// ----------------------------------------------------------------------- chat

const longText = z.string().max(maxChatTextChars);

/**
 * Exported by itself because a title is also answered alone, outside a list. `null` is a valid
 * answer, a number is not.
 */
export const conversationTitle = longText.nullable();

/**
 * Shared by the snapshot and the `request-started` event, so a change here affects both. `content`
 * may be empty, as it can be before any text has come.
 */
const activeRequest = z.strictObject({
  id: recordId,
  conversationId: recordId.nullable(),
  kind: z.enum(['chat', 'introduction']),
  source: z.enum(conversationSources),
  phase: z.enum(['thinking', 'streaming']),
  content: longText,
});

/**
 * `revision` may be 0 here, while the events further down start at 1.
 */
export const conversationSnapshot = checks<ConversationSnapshot>()(
  z.strictObject({
    revision: count,
    mode: z.enum(chatHistoryModes),
    activeConversationId: recordId.nullable(),
    draftConversationId: recordId.nullable(),
    activeRequest: activeRequest.nullable(),
  }),
);

/**
 * The end of the list is `null`; an empty cursor is refused, so the two cannot be confused. The
 * number of items is not limited here.
 */
export const conversationListPage = checks<ConversationListPage>()(
  z.strictObject({
    items: z.array(
      z.strictObject({
        id: recordId,
        title: conversationTitle,
        titleUnreadable: z.boolean(),
        source: z.enum(conversationSources),
        updatedAt: count,
        messageCount: count,
      }),
    ),
    nextCursor: z.string().min(1).max(512).nullable(),
  }),
);

/**
 * The classifying fields must be known values, so a new category or moment has to enter the shared
 * lists before a message that uses it can pass.
 */
const sourceContext = z.strictObject({
  contentId: z.string(),
  packId: z.string(),
  source: z.enum(proactiveSources),
  kind: z.enum(proactiveSourceKinds),
  primaryCategory: z.enum(proactiveCategories),
  moment: z.enum(proactiveMoments),
  language: z.enum(supportedLanguages),
  text: z.string(),
});

/**
 * Ordinals count from 1, and so does the ordinal from which the next page goes back; `null` means
 * there is none. Content may be `null`, and `contentUnreadable` is a separate flag, so a caller
 * has to look at both.
 */
export const messagePage = checks<MessagePage>()(
  z.strictObject({
    items: z.array(
      z.strictObject({
        id: recordId,
        ordinal: z.int().min(1),
        role: z.enum(messageRoles),
        status: z.enum(messageStatuses),
        content: z.string().max(1_000_000).nullable(),
        contentUnreadable: z.boolean(),
        sourceContext: sourceContext.nullable(),
        sourceContextUnreadable: z.boolean(),
        errorCode: z.enum(appErrorCodes).nullable(),
        createdAt: count,
        updatedAt: count,
      }),
    ),
    nextBeforeOrdinal: z.int().min(1).nullable(),
  }),
);

/**
 * The conversation count may be `null`, which is not the same as 0, whereas `savedBytes` must be a
 * number in every state.
 */
export const historyStorageStatus = checks<HistoryStorageStatus>()(
  z.strictObject({
    mode: z.enum(chatHistoryModes),
    state: z.enum(['unasked', 'session', 'ready', 'locked']),
    archiveState: z.enum(['none', 'ready', 'locked']),
    hasSessionHistory: z.boolean(),
    savedConversationCount: count.nullable(),
    savedBytes: count,
  }),
);

/**
 * Plain fields and not a schema, so that each result can spread them into its own strict object
 * beside a `status`. A strict object closed here would refuse that extra key.
 */
const switched = { ok, snapshot: conversationSnapshot, storage: historyStorageStatus };

export const historyModeResult = checks<HistoryModeResult>()(z.union([z.strictObject(switched), failure]));

/**
 * Cancelling counts as a success and still has to bring the snapshot and storage along.
 */
export const historyClearResult = checks<HistoryClearResult>()(
  z.union([z.strictObject({ ...switched, status: z.enum(['cleared', 'cancelled']) }), failure]),
);

export const historyDisableAndClearResult = checks<HistoryDisableAndClearResult>()(
  z.union([z.strictObject({ ...switched, status: z.enum(['disabled-and-cleared', 'cancelled']) }), failure]),
);

/**
 * Here a cancelled answer has only `ok` and `status`. Since the object is strict, adding a
 * snapshot to it would make the answer invalid, unlike in the two results above.
 */
export const temporaryFallbackResult = checks<TemporaryFallbackResult>()(
  z.union([
    z.strictObject({ ...switched, status: z.literal('enabled') }),
    z.strictObject({ ok, status: z.literal('cancelled') }),
    failure,
  ]),
);

/**
 * A message can be accepted without a conversation id, so callers must handle `null` after a
 * success. A draft, below, must name its conversation.
 */
export const chatSendResult = checks<ChatSendResult>()(
  z.union([z.strictObject({ ok, requestId: recordId, conversationId: recordId.nullable() }), failure]),
);

export const conversationDraftResult = checks<ConversationDraftResult>()(
  z.union([z.strictObject({ ok, conversationId: recordId }), failure]),
);

/**
 * The snapshot is required even when the deletion was cancelled; storage is not part of this
 * answer and would be refused.
 */
export const conversationDeleteResult = checks<ConversationDeleteResult>()(
  z.union([z.strictObject({ ok, status: z.enum(['deleted', 'cancelled']), snapshot: conversationSnapshot }), failure]),
);

/**
 * The pattern covers the whole name, so a separator anywhere fails and the ending must be `.md` in
 * either case: `Tea.MD` passes, `a/b.md` and `Tea.txt` do not.
 */
export const exportMetadata = z.strictObject({
  suggestedFileName: z
    .string()
    .max(255)
    .regex(/^[^/\\]*\.md$/i),
});

/**
 * Starts at 1, unlike `count`. Conversation events, reminders, proposals and reminder events share
 * it.
 */
const revision = z.int().min(1);
/**
 * The fields common to the three ways a request ends. `content` has no minimum length, so a
 * request that ended before any text still passes.
 */
const requestEnd = {
  revision,
  requestId: recordId,
  conversationId: recordId.nullable(),
  kind: z.enum(['chat', 'introduction']),
  content: longText,
};

/**
 * `type` selects the one variant to check against, so a wrong field is reported for that variant
 * alone. A chunk needs at least one character, and only `request-failed` may, and must, carry an
 * error.
 */
export const conversationEvent = checks<ConversationEvent>()(
  z.discriminatedUnion('type', [
    z.strictObject({ type: z.literal('active-conversation-changed'), revision, conversationId: recordId.nullable() }),
    z.strictObject({ type: z.literal('mode-changed'), revision, mode: z.enum(chatHistoryModes) }),
    z.strictObject({ type: z.literal('history-changed'), revision }),
    z.strictObject({ type: z.literal('request-started'), revision, request: activeRequest }),
    z.strictObject({
      type: z.literal('request-chunk'),
      revision,
      requestId: recordId,
      delta: longText.min(1),
    }),
    z.strictObject({ type: z.literal('request-completed'), ...requestEnd }),
    z.strictObject({ type: z.literal('request-cancelled'), ...requestEnd }),
    z.strictObject({ type: z.literal('request-failed'), ...requestEnd, error: errorPayload }),
  ]),
);

// ------------------------------------------------------------------ reminders

const reminderText = z.string().max(2048).nullable();

/**
 * A single reminder is fixed to an instant and keeps the zone it was given in. A daily one has
 * only a local time, so neither a date nor a zone may be sent with it.
 */
const schedule = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('one_time'), dueAtUtc: time, sourceTimeZone: z.string() }),
  z.strictObject({ kind: z.literal('daily'), localTime: z.string(), timezoneMode: z.literal('floating_local') }),
]);

/**
 * Times are texts with an offset here, not the numbers that conversations use, so `createdAt`
 * cannot be passed from one kind of record to the other.
 */
const reminder = z.strictObject({
  id: uuid,
  text: reminderText,
  textUnreadable: z.boolean(),
  schedule,
  status: z.enum(reminderStatuses),
  nextFireAtUtc: time.nullable(),
  pendingDeliveryAtUtc: time.nullable(),
  pendingSnoozeAtUtc: time.nullable(),
  createdAt: time,
  updatedAt: time,
  revision,
});

/**
 * While input is still needed, `date` and `time` are plain nullable texts, since they may be the
 * very thing that is wrong, as with `invalid_date`. Only a proposal has a checked schedule and a
 * next instant. The key `time` inside `fields` is a field name and does not replace the `time`
 * check used for `expiresAt`.
 */
const interpretation = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('no_match') }),
  z.strictObject({
    kind: z.literal('needs_input'),
    proposalId: uuid,
    revision,
    expiresAt: time,
    fields: z.strictObject({
      text: z.string(),
      recurrence: z.enum(reminderRecurrences),
      date: z.string().nullable(),
      time: z.string().nullable(),
      locale: z.enum(supportedLanguages),
      issue: z.enum([
        'missing_text',
        'text_out_of_range',
        'time_ambiguous',
        'time_in_past',
        'time_out_of_range',
        'invalid_date',
        'invalid_time',
      ]),
      missingFields: z.array(z.enum(['text', 'date', 'time'])),
    }),
  }),
  z.strictObject({
    kind: z.literal('proposal'),
    proposal: z.strictObject({
      proposalId: uuid,
      revision,
      text: z.string(),
      schedule,
      nextFireAtUtc: time,
      locale: z.enum(supportedLanguages),
      createdAt: time,
      expiresAt: time,
    }),
  }),
]);

/**
 * Finding no reminder in a text is a success: `no_match` arrives with `ok: true`, not as a
 * failure.
 */
export const reminderInterpretationResult = checks<ReminderResult<{ interpretation: ReminderInterpretation }>>()(
  z.union([z.strictObject({ ok, interpretation }), failure]),
);

export const reminderResult = checks<ReminderResult<{ reminder: ReminderListItem }>>()(
  z.union([z.strictObject({ ok, reminder }), failure]),
);

/**
 * The granted text must not be empty, and the grant has to say when it expires.
 */
export const reminderBypassResult = checks<ReminderResult<{ grant: ReminderBypassGrant }>>()(
  z.union([
    z.strictObject({ ok, grant: z.strictObject({ token: uuid, text: longText.min(1), expiresAt: time }) }),
    failure,
  ]),
);

/**
 * Missing or locked storage is reported inside a successful page, so `ok: true` alone does not
 * mean that the storage was ready.
 */
export const reminderPageResult = checks<ReminderResult<{ page: ReminderListPage }>>()(
  z.union([
    z.strictObject({
      ok,
      page: z.strictObject({
        items: z.array(reminder),
        nextCursor: z.string().min(1).max(512).nullable(),
        storage: z.strictObject({ state: z.enum(['missing', 'ready', 'locked']) }),
      }),
    }),
    failure,
  ]),
);

export const reminderDeleteResult = checks<ReminderResult<{ reminderId: string }>>()(
  z.union([z.strictObject({ ok, reminderId: uuid }), failure]),
);

/**
 * Bounded text and not a UUID, so an occurrence id must not be checked with the rule for reminder
 * ids.
 */
const occurrenceId = z.string().min(1).max(512);

/**
 * The whole queue comes in one answer, without a cursor. Each delivery brings its own text,
 * schedule and reminder revision, so it can be shown without fetching the reminder.
 */
export const reminderDeliveriesResult = checks<ReminderResult<{ items: ReminderDelivery[] }>>()(
  z.union([
    z.strictObject({
      ok,
      items: z.array(
        z.strictObject({
          occurrenceId,
          reminderId: uuid,
          reminderRevision: revision,
          text: reminderText,
          textUnreadable: z.boolean(),
          schedule,
          reminderStatus: z.enum(reminderStatuses),
          scheduledForUtc: time,
          queuedAt: time,
          snoozedFromOccurrenceId: occurrenceId.nullable(),
        }),
      ),
    }),
    failure,
  ]),
);

/**
 * Builds the check for one action, since these answers differ only in their status. The type
 * parameter keeps the exact word: a check made for one status refuses a success with another.
 */
export const deliveryActionResult = <const Status extends string>(status: Status) =>
  z.union([z.strictObject({ ok, status: z.literal(status) }), failure]);

/**
 * Names the changed reminder but not its new content, so a listener that needs the content has to
 * ask for it.
 */
export const reminderEvent = checks<ReminderEvent>()(
  z.strictObject({
    revision,
    type: z.literal('changed'),
    change: z.enum(['created', 'updated', 'cancelled', 'deleted']),
    reminderId: uuid,
  }),
);

/**
 * The occurrence may be left out for either type, but `null` is refused.
 */
export const reminderDeliveryEvent = checks<ReminderDeliveryEvent>()(
  z.strictObject({
    revision,
    type: z.enum(['queue-changed', 'focus']),
    occurrenceId: occurrenceId.optional(),
  }),
);

// --------------------------------------------------------------------- WeChat

const cycle = {
  received: count,
  replied: count,
  modelReplies: count,
  guidanceReplies: count,
  duplicates: count,
  skipped: count,
  deliveryUncertain: count,
};

/**
 * `consentVersion` must be present and may be `null`; the optional fields work the other way
 * round, as they may be absent but not `null`. `qrExpiresAt` is a number while `connectedAt` is a
 * text with an offset. Run totals and the last cycle share the same seven counters and each add
 * their own time.
 */
export const wechatStatus = checks<WechatExperimentStatus>()(
  z.strictObject({
    state: z.enum(['disconnected', 'locked', 'consent-required', 'pairing', 'connected', 'error']),
    consentVersion: count.nullable(),
    modelReady: z.boolean(),
    pairingState: z.enum(['awaiting-scan', 'scanned', 'verify-required']).optional(),
    qrExpiresAt: count.optional(),
    connectedAt: time.optional(),
    runTotals: z.strictObject({ ...cycle, nonEmptyCycles: count, startedAt: time }).optional(),
    lastCycle: z.strictObject({ ...cycle, completedAt: time }).optional(),
    errorCode: z.enum(wechatErrorCodes).optional(),
    diagnosticCode: z.string().min(1).max(512).optional(),
  }),
);

/**
 * Unlike `failure`, a refusal has its code at the top level and must bring the current status, so
 * the two shapes cannot replace each other.
 */
const wechatRefusal = z.strictObject({
  ok: z.literal(false),
  errorCode: z.enum(wechatErrorCodes),
  status: wechatStatus,
});

/**
 * The annotation only asks that the output be assignable to the type, which is less than the exact
 * match that `checks` demands.
 */
export const wechatResult: z.ZodType<WechatPairingResult> = z.union([
  z.strictObject({ ok, status: wechatStatus }),
  wechatRefusal,
]);

/**
 * Only an inline base64 PNG passes, so a web address is refused as an image. The limit counts
 * characters, prefix included; as four of them hold three bytes, the image stays under 786,432
 * bytes.
 */
export const wechatQrResult = checks<WechatPairingResult<WechatQrCode>>()(
  z.union([
    z.strictObject({
      ok,
      status: wechatStatus,
      qrImageDataUrl: z
        .string()
        .max(1_048_576)
        .regex(/^data:image\/png;base64,[A-Za-z\d+/=]+$/),
    }),
    wechatRefusal,
  ]),
);

// ----------------------------------------------------- rest screen and archive

export const restScreenState: z.ZodType<RestScreenState> = z.enum([
  'inactive',
  'entering',
  'active',
  'suspended',
  'exiting',
]);

/**
 * Renamed items are counted among the moved ones, so 1 moved and 2 renamed fails. An error code
 * must be there exactly when something failed: 0 failed without a code passes, while 0 with a code
 * or 2 without one is refused.
 */
export const archiveResult = checks<DesktopArchiveResult>()(
  z
    .strictObject({
      folderName: z.string(),
      movedCount: count,
      renamedCount: count,
      failedCount: count,
      errorCode: z.enum(desktopArchiveErrorCodes).optional(),
    })
    .refine(({ movedCount, renamedCount }) => renamedCount <= movedCount)
    .refine(({ failedCount, errorCode }) => (failedCount === 0) === (errorCode === undefined)),
);

// ---------------------------------------------------------------- native pets

const petId = z.string().regex(/^[a-z\d-]{1,64}$/);

/**
 * Plain fields, because the listed packages and the single `package` treat `backupAvailable`
 * differently: it must be absent or undefined in the list and a boolean in the other.
 */
const petPackage = {
  id: petId,
  displayName: z.string().max(120),
  description: z.string().max(1000),
  expectedVersion: z.string().max(80),
  installState: z.enum(nativePetInstallStates),
};

/**
 * Unknown fields pass, but `surface` must equal the given name, so a status filed under the wrong
 * key of `surfaces` is refused.
 */
const surfaceStatus = <const Surface extends string>(surface: Surface) =>
  z.looseObject({
    surface: z.literal(surface),
    selection: z.enum(nativePetSelectionStates),
    verification: z.enum(nativePetVerificationStates),
    verifiedAt: z.string().max(80).nullable(),
  });

/**
 * The names depend on the order of the list. A further target would need a name here and an entry
 * in `surfaces`, whose strict object refuses other keys.
 */
const [chatgptApp, codexCli, chatgptWeb] = nativePetTargets;

/** Other programs may be told more than we know of. */
export const nativePetOverview: z.ZodType<NativePetOverview> = z.looseObject({
  schemaVersion: z.literal(2),
  selectedPetId: petId,
  packages: z.array(z.looseObject({ ...petPackage, backupAvailable: z.undefined().optional() })).max(64),
  package: z.looseObject({ ...petPackage, backupAvailable: z.boolean() }),
  surfaces: z.strictObject({
    [chatgptApp]: surfaceStatus(chatgptApp),
    [codexCli]: surfaceStatus(codexCli),
    [chatgptWeb]: surfaceStatus(chatgptWeb),
  }),
  webAsset: z.looseObject({
    fileName: z
      .string()
      .max(255)
      .refine((name) => name === basename(name)),
    version: z.string().max(80),
    sizeBytes: count,
    available: z.boolean(),
  }),
});

/**
 * A loose object would let a stray `errorCode` through as an unknown field, so the success side
 * explicitly requires it to be undefined. A failure still has to bring the full overview.
 */
export const nativePetResult: z.ZodType<NativePetActionResult> = z.union([
  z.looseObject({ ok, overview: nativePetOverview, errorCode: z.undefined().optional() }),
  z.looseObject({ ok: z.literal(false), overview: nativePetOverview, errorCode: z.enum(nativePetErrorCodes) }),
]);

/**
 * What counts as absolute depends on the platform: `C:\pets` passes on Windows and fails on Linux.
 * An empty text fails on both.
 */
export const absolutePath = z.string().max(4096).refine(isAbsolute);

/**
 * The pattern refuses empty names, separators and more than 255 characters. The second check
 * matters on Windows, where `basename('C:a')` is `a`, so a name with a drive prefix is refused
 * although the pattern lets it pass.
 */
export const bareFileName = z
  .string()
  .regex(/^[^/\\]{1,255}$/)
  .refine((name) => name === basename(name));

/** Calls for companion lines, reminders and the rest screen. */

import { z } from 'zod';
import {
  type ProactiveFeedbackResult,
  type ProactivePrompt,
  proactiveFeedbackValues,
  type TapReply,
} from '../proactive.ts';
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
} from '../reminders.ts';
import type { RestScreenState } from '../restScreen.ts';
import { restScreenPreferences, trimmed, uuid } from '../schemas.ts';
import { type ShortcutWorks, supportedLanguages } from '../values.ts';
import { push, request, type } from './row.ts';

/**
 * Both keys must be present: feedback may be null, but leaving it out fails, because nullable does
 * not mean optional. The setFeedback row names these two keys in its shape, so a page calls
 * setProactiveFeedback(promptId, feedback) while the handler receives them as one object.
 */
const proactiveFeedbackRequest = z.strictObject({
  promptId: uuid,
  feedback: z.enum(proactiveFeedbackValues).nullable(),
});
/**
 * The four flags are required together, so a page reports its whole state on each call and not
 * just the flag that changed. { dragging: true } on its own fails.
 */
const proactiveUiBusy = z.strictObject({
  dragging: z.boolean(),
  composing: z.boolean(),
  modal: z.boolean(),
  docked: z.boolean(),
});

/**
 * In each row, roles limits which windows the types let call or listen, and method becomes the
 * name of the member on that window's API. Null is a regular value for both nextTapReply and the
 * prompt push, so the pet page has to handle it. A row without answers gives the page a promise of
 * void.
 */
export const proactiveChannels = {
  'tap-replies:next': request({ roles: ['pet'], method: 'nextTapReply', answers: type<TapReply | null>() }),
  'proactive:setEnabled': request({ roles: ['settings'], method: 'setProactivePromptsEnabled', takes: [z.boolean()] }),
  'proactive:dismiss': request({
    roles: ['pet'],
    method: 'dismissProactivePrompt',
    takes: [uuid],
    answers: type<boolean>(),
  }),
  'proactive:setFeedback': request({
    roles: ['pet'],
    method: 'setProactiveFeedback',
    shape: ['promptId', 'feedback'],
    takes: [proactiveFeedbackRequest],
    answers: type<ProactiveFeedbackResult>(),
  }),
  'proactive:setUiBusy': request({ roles: ['pet'], method: 'setProactiveUiBusy', takes: [proactiveUiBusy] }),
  'pet:proactivePrompt': push({ roles: ['pet'], method: 'onProactivePrompt', carries: type<ProactivePrompt | null>() }),
};

/**
 * Three windows share this table, and each sees only its own rows: settings changes preferences,
 * the pet toggles, and the rest screen can only exit. Toggle gives the pet no state back, whereas
 * exit answers with a RestScreenState.
 */
export const restScreenChannels = {
  'restScreen:setPreferences': request({
    roles: ['settings'],
    method: 'setRestScreenPreferences',
    takes: [restScreenPreferences],
  }),
  'restScreen:shortcutWorks': request({
    roles: ['settings'],
    method: 'restScreenShortcutWorks',
    answers: type<ShortcutWorks>(),
  }),
  'restScreen:toggle': request({ roles: ['pet'], method: 'toggleRestScreen' }),
  'restScreen:exit': request({ roles: ['rest-screen'], method: 'exit', answers: type<RestScreenState>() }),
};

/**
 * Whole numbers from 1, so 0 and 1.5 fail. It is the expectedRevision of proposal updates and of
 * reminder updates, cancels and deletes, so a change to the range reaches all four calls.
 */
const revision = z.int().min(1);

/**
 * A plain object of schemas, so that it can be spread into the flat draft and update requests and
 * also nested under fields in a proposal update. Date and time accept null but must be present.
 * Time needs two digits on both sides and runs from 00:00 to 23:59, so 7:05 and 24:00 fail.
 */
const editableFields = {
  text: z.string().max(2048),
  recurrence: z.enum(reminderRecurrences),
  date: z
    .string()
    .regex(/^\d{4}-\d{2}-\d{2}$/)
    .nullable(),
  time: z
    .string()
    .regex(/^([01]\d|2[0-3]):[0-5]\d$/, 'Expected a 24-hour HH:mm time')
    .nullable(),
};

/**
 * The limit here is far above the 2048 characters of an editable text, so the input to interpret
 * may be much longer than the text a reminder can be edited to.
 */
const reminderInterpretRequest = z.strictObject({ text: trimmed(1, 32_000) });
/**
 * Confirm, discard and bypass share this object. Their rows have no shape, so pages pass {
 * proposalId } itself and not a bare id.
 */
const reminderProposalRef = z.strictObject({ proposalId: uuid });
/**
 * The fields are replaced as a set, not patched: fields: { text: 'Call' } fails because
 * recurrence, date and time are missing. The inner object is strict as well, so an extra key
 * inside fields is rejected.
 */
const reminderProposalUpdateRequest = z.strictObject({
  proposalId: uuid,
  expectedRevision: revision,
  fields: z.strictObject(editableFields),
});

/**
 * Only a new reminder carries a locale. The update request is strict and lacks that key, so a
 * draft cannot be reused as the body of an update.
 */
const reminderDraft = z.strictObject({ ...editableFields, locale: z.enum(supportedLanguages) });

/**
 * Out-of-range values fail and are not clamped, so a limit of 0 or 101 is an error. A request
 * without a cursor must omit the key, since an empty string is too short.
 */
const reminderListRequest = z.strictObject({
  cursor: z.string().min(1).max(512).optional(),
  limit: z.int().min(1).max(100).optional(),
  status: z.enum(reminderStatuses).optional(),
});

/**
 * The editable fields sit beside id here, not under a fields key as in a proposal update. A page
 * has to send all of them, including the ones that did not change.
 */
const reminderUpdateRequest = z.strictObject({ id: uuid, expectedRevision: revision, ...editableFields });

/**
 * Cancel and delete take the same reference but answer differently: cancel returns the reminder,
 * delete only its id.
 */
const reminderRevisionRef = z.strictObject({ id: uuid, expectedRevision: revision });

/**
 * The pattern is anchored and needs 36 hex digits or dashes, a number, and a time that ends in Z
 * without spaces. For example, occ:3f2b8c1e-0000-4000-8000-000000000001:2:2025-01-31T09:00:00Z
 * passes. The number and the time have no length limit of their own, so the cap of 160 bounds
 * them.
 */
const occurrenceRef = z.strictObject({
  occurrenceId: z
    .string()
    .max(160)
    .regex(/^occ:[\da-f-]{36}:\d+:\d{4}-\d{2}-\d{2}T[^ ]+Z$/i),
});

/**
 * Pet and chat work on proposals, settings works on the reminders themselves, and deliveries
 * belong to the pet. The default on the list request lets a page call listReminders() with no
 * argument while the handler still receives an object. The event row lists chat under roles but
 * not under bridges, and bridges takes precedence when the page types are built, so ChatApi has no
 * onReminderEvent.
 */
export const reminderChannels = {
  'reminders:interpret': request({
    roles: ['pet', 'chat'],
    method: 'interpretReminder',
    shape: ['text'],
    takes: [reminderInterpretRequest],
    answers: type<ReminderResult<{ interpretation: ReminderInterpretation }>>(),
  }),
  'reminders:updateProposal': request({
    roles: ['pet', 'chat'],
    method: 'updateReminderProposal',
    takes: [reminderProposalUpdateRequest],
    answers: type<ReminderResult<{ interpretation: ReminderInterpretation }>>(),
  }),
  'reminders:confirm': request({
    roles: ['pet', 'chat'],
    method: 'confirmReminder',
    takes: [reminderProposalRef],
    answers: type<ReminderResult<{ reminder: ReminderListItem }>>(),
  }),
  'reminders:discardProposal': request({
    roles: ['pet', 'chat'],
    method: 'discardReminderProposal',
    takes: [reminderProposalRef],
    answers: type<boolean>(),
  }),
  'reminders:bypass': request({
    roles: ['pet', 'chat'],
    method: 'bypassReminderProposal',
    takes: [reminderProposalRef],
    answers: type<ReminderResult<{ grant: ReminderBypassGrant }>>(),
  }),

  'reminders:list': request({
    roles: ['settings'],
    method: 'listReminders',
    takes: [reminderListRequest.default({})],
    answers: type<ReminderResult<{ page: ReminderListPage }>>(),
  }),
  'reminders:create': request({
    roles: ['settings'],
    method: 'createReminder',
    takes: [reminderDraft],
    answers: type<ReminderResult<{ reminder: ReminderListItem }>>(),
  }),
  'reminders:update': request({
    roles: ['settings'],
    method: 'updateReminder',
    takes: [reminderUpdateRequest],
    answers: type<ReminderResult<{ reminder: ReminderListItem }>>(),
  }),
  'reminders:cancel': request({
    roles: ['settings'],
    method: 'cancelReminder',
    takes: [reminderRevisionRef],
    answers: type<ReminderResult<{ reminder: ReminderListItem }>>(),
  }),
  'reminders:delete': request({
    roles: ['settings'],
    method: 'deleteReminder',
    takes: [reminderRevisionRef],
    answers: type<ReminderResult<{ reminderId: string }>>(),
  }),
  'reminders:setNotificationPreview': request({
    roles: ['settings'],
    method: 'setReminderNotificationPreviewEnabled',
    takes: [z.boolean()],
  }),
  'reminders:event': push({
    roles: ['pet', 'chat', 'settings'],
    bridges: ['pet', 'settings'],
    method: 'onReminderEvent',
    carries: type<ReminderEvent>(),
  }),

  'reminders:deliveries': request({
    roles: ['pet'],
    method: 'listReminderDeliveries',
    answers: type<ReminderResult<{ items: ReminderDelivery[] }>>(),
  }),
  'reminders:completeDelivery': request({
    roles: ['pet'],
    method: 'completeReminderDelivery',
    takes: [occurrenceRef],
    answers: type<ReminderResult<{ status: 'completed' }>>(),
  }),
  'reminders:snoozeDelivery': request({
    roles: ['pet'],
    method: 'snoozeReminderDelivery',
    takes: [occurrenceRef],
    answers: type<ReminderResult<{ status: 'snoozed' }>>(),
  }),
  'reminders:cancelDelivery': request({
    roles: ['pet'],
    method: 'cancelReminderDelivery',
    takes: [occurrenceRef],
    answers: type<ReminderResult<{ status: 'cancelled' }>>(),
  }),
  'reminders:deliveryEvent': push({
    roles: ['pet', 'settings'],
    method: 'onReminderDeliveryEvent',
    carries: type<ReminderDeliveryEvent>(),
  }),
};

/*
 * Lists the events an application can report and derives their meaning from the name alone. The
 * event writer takes the outcome from here and the event schema compares it again, so both sides
 * follow one rule. The activity is worked out separately, from the same endings and two short
 * lists of exceptions.
 */
import type { ApplicationActivitySignal, ApplicationOutcome } from '../../shared/applicationRuntime.ts';

/** Both prefixes mean the same. Files with other names are ignored. */
export const applicationOutboxFileName = /^(event|heartbeat)-[0-9a-f]{32}\.json$/;

/** Events say that something happened, never what it was about. */
export const applicationEventTypes = [
  'runtime.connected',
  'runtime.heartbeat',
  'runtime.disconnected',
  'prompt.ready',
  'command.started',
  'command.succeeded',
  'command.failed',
  'command.cancelled',
  'task.started',
  'task.succeeded',
  'task.failed',
  'task.cancelled',
  'task.ended',
  'run.started',
  'run.succeeded',
  'run.failed',
  'run.cancelled',
  'run.ended',
  'test.started',
  'test.succeeded',
  'test.failed',
  'test.cancelled',
  'test.ended',
  'build.started',
  'build.succeeded',
  'build.failed',
  'build.cancelled',
  'build.ended',
  'debug.started',
  'debug.succeeded',
  'debug.failed',
  'debug.cancelled',
  'debug.ended',
  'download.started',
  'download.succeeded',
  'download.failed',
  'download.cancelled',
  'site.started',
  'site.ended',
  'note.created',
  'note.modified',
  'note.opened',
  'render.started',
  'render.succeeded',
  'render.cancelled',
  'save.started',
  'save.succeeded',
  'save.failed',
  'load.started',
  'load.succeeded',
  'load.failed',
  'document.opened',
  'document.created',
  'document.save.succeeded',
  'document.save.failed',
  'document.closed',
  'window.activated',
  'window.deactivated',
] as const;
/**
 * The union follows the list, so a name added there is accepted by the compiler and by the schema
 * at once.
 */
export type ApplicationEventType = (typeof applicationEventTypes)[number];

/**
 * No ending is the tail of another, so the order does not matter. `document.save.failed` gives
 * `failed`, while `task.started` matches none and gives null.
 */
const outcomes: readonly (readonly [ending: string, outcome: ApplicationOutcome])[] = [
  ['.succeeded', 'succeeded'],
  ['.failed', 'failed'],
  ['.cancelled', 'cancelled'],
  ['.ended', 'unknown'],
];

/** The ending of the type tells the outcome. */
export const outcomeOf = (type: ApplicationEventType): ApplicationOutcome | null =>
  outcomes.find(([ending]) => type.endsWith(ending))?.[1] ?? null;

/**
 * These count as ready or running although their names lack the ending that would say so.
 */
const ready: readonly ApplicationEventType[] = ['note.created', 'note.modified'];
const running: readonly ApplicationEventType[] = ['document.opened', 'document.created', 'window.activated'];

/** Activity that the pet shows for an event. */
export function applicationEventActivity(type: ApplicationEventType): ApplicationActivitySignal['activity'] {
  if (type.endsWith('.started') || running.includes(type)) return 'running';
  if (type.endsWith('.succeeded') || ready.includes(type)) return 'ready';
  // What remains is idle, such as `task.cancelled`, `task.ended` and `document.closed`. A new type
  // with an unknown ending lands here too unless it joins one of the lists.
  return type.endsWith('.failed') ? 'blocked' : 'idle';
}

/*
 * Lets plugins publish events to each other under their own ids. A plugin gets its access from
 * scope. Its publications pass through the queue, where type, key and payload are checked, a
 * number is given out and the subscribers are called in turn. Handlers that fail are named in the
 * result and do not fail the publication. Subscriptions, numbers and remembered keys are kept in
 * memory and shared by all scopes.
 */
import type { Clock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import { deepFreeze } from '../../../shared/json.ts';
import { CodedError } from '../../base/codedError.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import { dottedNamePattern } from '../base/dottedName.ts';
import { PluginJsonError, toBoundedJson } from '../base/plainJson.ts';
import type { PluginEvent, PluginEventPublishResult, PluginEventRequest, PluginEvents } from '../base/runtime.ts';

export type PluginEventBusCode =
  | 'UNKNOWN_PLUGIN'
  | 'PLUGIN_DISPOSED'
  | 'INVALID_EVENT_TYPE'
  | 'INVALID_IDEMPOTENCY_KEY'
  | 'PAYLOAD_TOO_LARGE'
  | 'INVALID_PAYLOAD';

export class PluginEventBusError extends CodedError<PluginEventBusCode> {
  override readonly name = 'PluginEventBusError';
}

/**
 * The result is awaited and then dropped, so an async handler holds up the delivery until it
 * settles.
 */
type Handler = (event: PluginEvent) => unknown;

interface Subscription {
  pluginId: string;
  type: string;
  handler: Handler;
}

const maxPayloadBytes = 256 * 1024;
const idempotencyKeyPattern = /^[A-Za-z0-9._:-]{1,160}$/;
/** For all plugins together. */
const maxRememberedKeys = 1024;

/**
 * Carries events between plugins, one after the other: a publication waits until the one before it has reached
 * everybody. So a handler must not wait for a publication of its own.
 */
export class PluginEventBus {
  readonly #pluginIds: ReadonlySet<string>;
  readonly #clock: Pick<Clock, 'now'>;
  /**
   * Must not throw: an exception from here would leave the loop in #deliver and reject the
   * publication.
   */
  readonly #onDeliveryError: (pluginId: string, type: string, error: unknown) => void;
  readonly #queue = new SerialQueue();
  /** In the order of delivery. */
  readonly #subscriptions = new Set<Subscription>();
  readonly #disposed = new Set<string>();
  readonly #sequences = new Map<string, number>();
  /** Ids of published events by plugin, type and idempotency key, the longest unused first. */
  readonly #published = new Map<string, string>();

  constructor(given: {
    pluginIds: Iterable<string>;
    clock: Pick<Clock, 'now'>;
    onDeliveryError?: (pluginId: string, type: string, error: unknown) => void;
  }) {
    this.#pluginIds = new Set(given.pluginIds);
    this.#clock = given.clock;
    this.#onDeliveryError = given.onDeliveryError ?? (() => {});
  }

  scope(pluginId: string): PluginEvents {
    this.#assertAvailable(pluginId);
    // The id is fixed here, so the holder cannot publish or subscribe under another one.
    return Object.freeze<PluginEvents>({
      // The request is read and checked when its turn comes. One still waiting when its plugin is
      // disposed of is rejected, and a payload changed until then goes out as changed.
      publish: (request) => this.#queue.run(() => this.#publish(pluginId, request)),
      subscribe: (type, handler) => this.#subscribe(pluginId, type, handler),
    });
  }

  /** Permanent: a plugin that starts again does so in a new host, with a new bus. */
  disposePlugin(pluginId: string): void {
    this.#disposed.add(pluginId);
    // A delivery under way skips what is removed here, but a handler already running is left to
    // finish.
    for (const subscription of this.#subscriptions) {
      if (subscription.pluginId === pluginId) this.#subscriptions.delete(subscription);
    }
  }

  #subscribe(pluginId: string, type: string, handler: Handler): Off {
    this.#assertAvailable(pluginId);
    assertEventType(type);
    if (typeof handler !== 'function') throw new PluginEventBusError('INVALID_PAYLOAD', 'event handler 必须是函数');
    const subscription: Subscription = { pluginId, type, handler };
    this.#subscriptions.add(subscription);
    // Entries are told apart by identity: the same handler subscribed twice has two, each with its
    // own end. A second call finds nothing to delete.
    return () => void this.#subscriptions.delete(subscription);
  }

  async #publish(pluginId: string, request: PluginEventRequest): Promise<PluginEventPublishResult> {
    const { type, idempotencyKey, payload } = request;
    this.#assertAvailable(pluginId);
    assertEventType(type);
    // Without a key, or with an empty one, this is falsy, and nothing is looked up or remembered.
    const key = idempotencyKey && `${pluginId}:${type}:${checkedKey(idempotencyKey)}`;
    const earlier = key && this.#published.get(key);
    if (key && earlier) {
      this.#remember(key, earlier);
      return { eventId: earlier, deduplicated: true, delivered: 0, failedSubscriberIds: [] };
    }

    // Counted before the payload is checked, so that a refused event leaves a gap in the numbers.
    const sequence = (this.#sequences.get(pluginId) ?? 0) + 1;
    this.#sequences.set(pluginId, sequence);
    // All subscribers get this one object, so it is frozen to keep a handler from altering it for
    // the next.
    const event: PluginEvent = deepFreeze({
      schemaVersion: 1,
      eventId: `${pluginId}:${sequence}`,
      type,
      sourcePluginId: pluginId,
      sequence,
      occurredAt: new Date(this.#clock.now()).toISOString(),
      payload: boundedPayload(payload),
    });
    // Comes after the payload check, so that a refused event does not use up its key, and before
    // delivery, so that a repeat counts as a duplicate even if handlers failed.
    if (key) this.#remember(key, event.eventId);
    return { eventId: event.eventId, deduplicated: false, ...(await this.#deliver(event)) };
  }

  async #deliver(event: PluginEvent): Promise<Pick<PluginEventPublishResult, 'delivered' | 'failedSubscriberIds'>> {
    let delivered = 0;
    const failed = new Set<string>();
    // The copy keeps out subscriptions added during this delivery, which a loop over the live Set
    // would reach.
    for (const subscription of [...this.#subscriptions]) {
      const { pluginId, type, handler } = subscription;
      // It may have ended while earlier handlers were running.
      if (type !== event.type || !this.#subscriptions.has(subscription)) continue;
      try {
        await handler(event);
        delivered++;
      } catch (error) {
        failed.add(pluginId);
        this.#onDeliveryError(pluginId, type, error);
      }
    }
    return { delivered, failedSubscriberIds: [...failed].sort() };
  }

  #remember(key: string, eventId: string): void {
    // Setting an existing key would leave it in its old place in the Map, so it is deleted first
    // to move to the end. A call adds at most one key, so dropping one is enough: the 1025th
    // pushes out the first.
    this.#published.delete(key);
    this.#published.set(key, eventId);
    const [oldest] = this.#published.keys();
    if (this.#published.size > maxRememberedKeys && oldest !== undefined) this.#published.delete(oldest);
  }

  #assertAvailable(pluginId: string): void {
    if (!this.#pluginIds.has(pluginId)) throw new PluginEventBusError('UNKNOWN_PLUGIN', `未知插件：${pluginId}`);
    if (this.#disposed.has(pluginId)) throw new PluginEventBusError('PLUGIN_DISPOSED', `插件已释放：${pluginId}`);
  }
}

function assertEventType(type: string): void {
  if (!dottedNamePattern.test(type)) throw new PluginEventBusError('INVALID_EVENT_TYPE', `无效事件类型：${type}`);
}

function checkedKey(key: string): string {
  if (idempotencyKeyPattern.test(key)) return key;
  const message = 'idempotencyKey 只能包含字母、数字、点、下划线、冒号和连字符';
  throw new PluginEventBusError('INVALID_IDEMPOTENCY_KEY', message);
}

function boundedPayload(payload: unknown): unknown {
  try {
    return toBoundedJson(payload, maxPayloadBytes);
  } catch (error) {
    // Whatever else is thrown while the payload is converted becomes INVALID_PAYLOAD, so callers
    // see only codes of the bus.
    const isTooLarge = error instanceof PluginJsonError && error.code === 'JSON_TOO_LARGE';
    if (isTooLarge) throw new PluginEventBusError('PAYLOAD_TOO_LARGE', '插件事件 payload 超过 256KiB');
    throw new PluginEventBusError('INVALID_PAYLOAD', '插件事件 payload 必须是有限 JSON 值');
  }
}

import type { Off } from '../../../shared/emitter.ts';
import type { PluginOperationTracker } from '../base/operationTracker.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { ProviderSlot } from './providerSlot.ts';

/** What an agent or an application reports about itself. */
export interface LinkEvent {
  eventId: string;
  /** The same for two reports of one event. */
  semanticKey: string;
  type: string;
}

export interface LinkProvider<Event> {
  invoke(operation: string, resourceId?: string): Promise<unknown>;
  routeEvent(event: Event): Promise<boolean>;
}

type Consumer<Argument, Answer> = ((argument: Argument) => Answer) | null;

/**
 * Connects the manager of agents or applications with one of them, through its plugin: requests go out, events come in.
 */
export class LinkBridge<Event extends LinkEvent, Provider extends LinkProvider<Event> = LinkProvider<Event>> {
  readonly pluginId: string;
  readonly #slot: ProviderSlot<Provider>;
  #eventConsumer: Consumer<Event, boolean | Promise<boolean>> = null;
  #presenceConsumer: Consumer<boolean, void> = null;

  /**
   * The manager makes requests as soon as it hears that the plugin is on. So it hears of it when the plugin's
   * operations are no longer blocked.
   */
  constructor(pluginId: string, tracker: Pick<PluginOperationTracker, 'whenFree'>) {
    this.pluginId = pluginId;
    this.#slot = new ProviderSlot((isAttached) => {
      if (!isAttached) this.#presenceConsumer?.(false);
      else tracker.whenFree(pluginId, () => this.provider && this.#presenceConsumer?.(true));
    });
  }

  get provider(): Provider | undefined {
    return this.#slot.provider;
  }

  attach(provider: Provider): Off {
    return this.#slot.attach(provider);
  }

  setEventConsumer(consumer: Consumer<Event, boolean | Promise<boolean>>): void {
    this.#eventConsumer = consumer;
  }

  /** Calls the consumer at once, and whenever the plugin is switched on or off. */
  protected setPresenceConsumer(consumer: Consumer<boolean, void>): void {
    this.#presenceConsumer = consumer;
    consumer?.(this.provider !== undefined);
  }

  /** Sends an event through the plugin. Resolves to whether it was applied. */
  async routeEvent(event: Event): Promise<boolean> {
    return this.provider?.routeEvent(event) ?? false;
  }

  /** Hands the manager an event that has passed through the plugin. */
  async deliverEvent(event: Event): Promise<boolean> {
    return this.#eventConsumer?.(event) ?? false;
  }
}

/** Publishes an event to all plugins and then to the manager. One that was published before is dropped. */
export async function publishEvent<Event extends LinkEvent>(
  context: Pick<PluginRuntimeContext<unknown>, 'events'>,
  type: string,
  event: Event,
  bridge: Pick<LinkBridge<Event>, 'deliverEvent'>,
): Promise<boolean> {
  const { eventId, type: eventType, ...told } = event;
  const payload = { ...told, eventType };
  const { deduplicated } = await context.events.publish({ type, idempotencyKey: event.semanticKey, payload });
  return deduplicated ? false : bridge.deliverEvent(event);
}

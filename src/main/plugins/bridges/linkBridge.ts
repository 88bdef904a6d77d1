import type { Off } from '../../../shared/emitter.ts';
import type { PluginOperationTracker } from '../base/operationTracker.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { ProviderSlot } from './providerSlot.ts';

/** What an agent or an application reports about itself. */
export interface LinkEvent {
  eventId: string;
  /** Two events about the same happening carry the same one. */
  semanticKey: string;
  type: string;
}

export interface LinkProvider<Event> {
  invoke(operation: string, resourceId?: string): Promise<unknown>;
  routeEvent(event: Event): Promise<boolean>;
}

type Consumer<Argument, Answer> = ((argument: Argument) => Answer) | null;

/**
 * Leads the manager of the agents or of the applications to one of them, through
 * its plugin: what the manager asks goes out here, and what happened there comes in.
 */
export class LinkBridge<Event extends LinkEvent, Provider extends LinkProvider<Event> = LinkProvider<Event>> {
  readonly pluginId: string;
  readonly #slot: ProviderSlot<Provider>;
  #eventConsumer: Consumer<Event, boolean | Promise<boolean>> = null;
  #presenceConsumer: Consumer<boolean, void> = null;

  /** The manager asks for something as soon as it hears of the plugin, so it hears once the plugin may work. */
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

  /** Says at once whether the plugin is there, and every change from then on. */
  protected setPresenceConsumer(consumer: Consumer<boolean, void>): void {
    this.#presenceConsumer = consumer;
    consumer?.(this.provider !== undefined);
  }

  /** Answers whether the event was applied. */
  async routeEvent(event: Event): Promise<boolean> {
    return this.provider?.routeEvent(event) ?? false;
  }

  /** The way back to the manager. */
  async deliverEvent(event: Event): Promise<boolean> {
    return this.#eventConsumer?.(event) ?? false;
  }
}

/** Other plugins may hear of an event too. What they have heard before is not applied again. */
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

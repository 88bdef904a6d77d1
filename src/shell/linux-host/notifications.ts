import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import { messageOf } from '../../shared/messageOf.ts';
import { type BusObject, callMethod, connect, onSignal, sessionBus } from './bus.ts';
import type { NotificationOptions } from './protocol.ts';

const server: BusObject = {
  bus: 'session',
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  face: 'org.freedesktop.Notifications',
};

export interface NotificationEvents {
  clicked(notification: number): void;
  closed(notification: number): void;
  failed(notification: number, message: string): void;
}

/** Calls `arrived` when a notification server runs, or when there is one that starts on demand. */
export async function awaitNotificationServer(arrived: () => void): Promise<void> {
  const session = await connect(server.bus);
  // It may start later than the pet.
  Gio.bus_watch_name_on_connection(session, server.name, Gio.BusNameWatcherFlags.NONE, arrived, null);
  const [names] = await callMethod<[string[]]>(sessionBus, 'ListActivatableNames');
  if (names.includes(server.name)) arrived();
}

/** Shows notifications. Main has numbers for them, and the server has others. */
export class Notifications {
  readonly #events: NotificationEvents;
  /** Main's numbers by those of the server. */
  readonly #open = new Map<number, number>();
  /** The server's number of the latest notification with each id. */
  readonly #latest = new Map<string, number>();
  /** Settles when the server has given the newest notification its number. */
  #sent: Promise<unknown> = Promise.resolve();

  constructor(events: NotificationEvents) {
    this.#events = events;
    onSignal(server, 'ActionInvoked', ([shown]: [number]) => void this.#hear('clicked', shown));
    onSignal(server, 'NotificationClosed', ([shown]: [number]) => void this.#hear('closed', shown));
  }

  show(notification: number, options: NotificationOptions): void {
    this.#sent = this.#send(notification, options).catch((error: unknown) =>
      this.#events.failed(notification, messageOf(error)),
    );
  }

  async close(notification: number): Promise<void> {
    await this.#sent;
    for (const [shown, its] of this.#open) {
      if (its === notification) void callMethod(server, 'CloseNotification', new GLib.Variant('(u)', [shown]));
    }
  }

  async #send(notification: number, { id, title, body }: NotificationOptions): Promise<void> {
    const [features] = await callMethod<[string[]]>(server, 'GetCapabilities');
    const text = features.includes('body-markup') ? GLib.markup_escape_text(body, -1) : body;
    const actions = features.includes('actions') ? ['default', ''] : [];
    const replaced = (id !== undefined && this.#latest.get(id)) || 0;
    const details = ['Vantrel Pal', replaced, '', title, text, actions, {}, -1];
    const [shown] = await callMethod<[number]>(server, 'Notify', new GLib.Variant('(susssasa{sv}i)', details));
    this.#open.set(shown, notification);
    if (id !== undefined) this.#latest.set(id, shown);
  }

  /** A signal about a notification can arrive before the answer with its number: this waits for that. */
  async #hear(news: 'clicked' | 'closed', shown: number): Promise<void> {
    await this.#sent;
    const notification = this.#open.get(shown);
    if (news === 'closed') this.#open.delete(shown);
    if (notification !== undefined) this.#events[news](notification);
  }
}

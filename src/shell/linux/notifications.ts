/*
 * Shows notifications through the host and brings its reports back to whoever showed them. `show`
 * gives each notification a number and keeps an emitter under it; the host uses that number in its
 * reports. Support counts as missing until `arrive` is called.
 */
import { Emitter } from '../../shared/emitter.ts';
import type { Notification, NotificationEvents, Notifications } from '../desktop.ts';
import type { NotificationOptions } from '../linux-host/protocol.ts';
import type { HostProcess } from './hostProcess.ts';

export class LinuxNotifications implements Notifications {
  readonly #host: HostProcess;
  readonly #open = new Map<number, Emitter<NotificationEvents>>();
  #last = 0;
  #supported = false;

  constructor(host: HostProcess) {
    this.#host = host;
  }

  isSupported(): boolean {
    return this.#supported;
  }

  /** The host has found a notification server. */
  arrive(): void {
    this.#supported = true;
  }

  show(options: NotificationOptions): Notification {
    const number = ++this.#last;
    const events = new Emitter<NotificationEvents>();
    // Stored before the host hears of the notification, so that no report can come too early for
    // it.
    this.#open.set(number, events);
    this.#host.tell('notify', number, options);
    // `close` only asks the host. The emitter stays until `closed` or `failed` removes it, so
    // listeners still hear of the end.
    return { on: events.on.bind(events), close: () => this.#host.tell('closeNotification', number) };
  }

  clicked(number: number): void {
    // The entry is kept after a click, since a `close` may follow.
    this.#open.get(number)?.emit('click');
  }

  closed(number: number): void {
    this.#open.get(number)?.emit('close');
    this.#open.delete(number);
  }

  failed(number: number, message: string): void {
    this.#open.get(number)?.emit('failed', message);
    this.#open.delete(number);
  }
}

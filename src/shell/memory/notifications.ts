/*
 * Records notifications instead of drawing them; a test finds them in `shown` and plays the user
 * by emitting events or closing them.
 */
import { Emitter } from '../../shared/emitter.ts';
import type { Notification, NotificationEvents, Notifications } from '../desktop.ts';

export class MemoryNotification extends Emitter<NotificationEvents> implements Notification {
  readonly id: string | undefined;
  readonly title: string;
  readonly body: string;
  isOpen = true;

  constructor({ id, title, body }: { id?: string; title: string; body: string }) {
    super();
    this.id = id;
    this.title = title;
    this.body = body;
  }

  close(): void {
    if (!this.isOpen) return;
    this.isOpen = false;
    // Sent after the current code has run, and once at most, because `isOpen` is already false for
    // a second call.
    queueMicrotask(() => this.emit('close'));
  }
}

export class MemoryNotifications implements Notifications {
  supported = true;
  /** All that were ever shown, the oldest first. */
  readonly shown: MemoryNotification[] = [];

  isSupported(): boolean {
    return this.supported;
  }

  show(options: { id?: string; title: string; body: string }): MemoryNotification {
    const notification = new MemoryNotification(options);
    // Closed notifications stay in the list, and an equal `id` replaces nothing.
    this.shown.push(notification);
    return notification;
  }
}

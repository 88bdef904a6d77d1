import { Emitter } from '../../shared/emitter.ts';
import type { MenuItem, Tray, TrayEvents, Trays } from '../desktop.ts';
import type { TrayState } from '../linux-host/protocol.ts';
import type { HostProcess } from './hostProcess.ts';
import { choose, entriesOf } from './menus.ts';

/** The application's place in the panel. There is one: a new icon replaces the old one. */
export class LinuxTrays implements Trays {
  readonly #host: HostProcess;
  #tray: LinuxTray | undefined;

  constructor(host: HostProcess) {
    this.#host = host;
  }

  create(iconPng: Uint8Array): Tray {
    this.#host.tell('setTray', null);
    this.#tray = new LinuxTray(this.#host, Buffer.from(iconPng).toString('base64'));
    return this.#tray;
  }

  restore(): void {
    this.#tray?.restore();
  }

  clicked(): void {
    this.#tray?.emit('click');
  }

  chosen(entry: number): void {
    this.#tray?.chosen(entry);
  }
}

class LinuxTray extends Emitter<TrayEvents> implements Tray {
  readonly #host: HostProcess;
  #state: TrayState | null;
  #items: MenuItem[] = [];

  constructor(host: HostProcess, icon: string) {
    super();
    this.#host = host;
    this.#state = { icon, toolTip: '', entries: [] };
    this.restore();
  }

  setToolTip(toolTip: string): void {
    this.#change({ toolTip });
  }

  setTitle(): void {}

  setContextMenu(items: MenuItem[]): void {
    this.#items = items;
    this.#change({ entries: entriesOf(items) });
  }

  destroy(): void {
    if (this.#state) this.#host.tell('setTray', null);
    this.#state = null;
  }

  restore(): void {
    if (this.#state) this.#host.tell('setTray', this.#state);
  }

  chosen(entry: number): void {
    choose(this.#items, entry);
  }

  #change(change: Partial<TrayState>): void {
    if (this.#state) this.#state = { ...this.#state, ...change };
    this.restore();
  }
}

/*
 * Keeps the tray icon and its menu, and sends the host the complete state at each change. Clicks
 * and choices come back through `LinuxTrays` to the current tray. A choice names a menu by number
 * and an entry by index, and the click handlers stay on this side, so the numbers must mean the
 * same here as in the host.
 */
import { Emitter } from '../../shared/emitter.ts';
import type { MenuItem, Tray, TrayEvents, Trays } from '../desktop.ts';
import type { TrayState } from '../linux-host/protocol.ts';
import type { HostProcess } from './hostProcess.ts';
import { choose, entriesOf } from './menus.ts';

const menusKept = 5;

/** There is one tray icon: a new one replaces the old one. */
export class LinuxTrays implements Trays {
  readonly #host: HostProcess;
  #tray: LinuxTray | undefined;

  constructor(host: HostProcess) {
    this.#host = host;
  }

  create(iconPng: Uint8Array): Tray {
    // Takes the old icon away first; the constructor of the new tray then sends its own state.
    this.#host.tell('setTray', null);
    this.#tray = new LinuxTray(this.#host, Buffer.from(iconPng).toString('base64'));
    return this.#tray;
  }

  isShown(): Promise<boolean> {
    // If the host cannot answer, the icon counts as not shown.
    return this.#host.ask('hasPanel').catch(() => false);
  }

  restore(): void {
    this.#tray?.restore();
  }

  clicked(): void {
    this.#tray?.emit('click');
  }

  chosen(menu: number, entry: number): void {
    this.#tray?.chosen(menu, entry);
  }
}

class LinuxTray extends Emitter<TrayEvents> implements Tray {
  readonly #host: HostProcess;
  #state: TrayState | null;
  /** The newest menu and a few before it, of which one may still be open, by number. */
  readonly #menus = new Map<number, MenuItem[]>();

  constructor(host: HostProcess, icon: string) {
    super();
    this.#host = host;
    // Null after `destroy`. From then on changes and `restore` send nothing.
    this.#state = { icon, toolTip: '', menu: 0, entries: [] };
    this.restore();
  }

  setToolTip(toolTip: string): void {
    this.#change({ toolTip });
  }

  setTitle(): void {}

  setContextMenu(items: MenuItem[]): void {
    const entries = entriesOf(items);
    const before = this.#state ?? { menu: 0, entries: [] };
    // Only labels and enabled states count, as the host knows nothing else. When they are equal,
    // the number stays and the host hears nothing, but the new items still replace the old ones
    // below, so that their click handlers apply.
    const isNew = JSON.stringify(entries) !== JSON.stringify(before.entries);
    const menu = before.menu + Number(isNew);
    this.#menus.set(menu, items);
    // With menu 7 this removes menu 2 and leaves 3 to 7. A choice from a menu that is still open
    // thus runs the handler the user saw, even if a newer menu has arrived meanwhile.
    this.#menus.delete(menu - menusKept);
    if (isNew) this.#change({ menu, entries });
  }

  destroy(): void {
    if (this.#state) this.#host.tell('setTray', null);
    this.#state = null;
  }

  restore(): void {
    if (this.#state) this.#host.tell('setTray', this.#state);
  }

  chosen(menu: number, entry: number): void {
    // A number that is no longer kept leads to an empty menu, where `choose` finds no item and
    // does nothing.
    choose(this.#menus.get(menu) ?? [], entry);
  }

  #change(change: Partial<TrayState>): void {
    if (this.#state) this.#state = { ...this.#state, ...change };
    this.restore();
  }
}

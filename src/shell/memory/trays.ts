import { Emitter } from '../../shared/emitter.ts';
import { chooseItem } from '../chooseItem.ts';
import type { MenuItem, Tray, TrayEvents, Trays } from '../desktop.ts';

export class MemoryTrays implements Trays {
  /** The icons that are there now. */
  readonly icons: MemoryTray[] = [];
  hasPlace = true;

  create(iconPng: Uint8Array): MemoryTray {
    const tray = new MemoryTray(iconPng, () => this.icons.splice(this.icons.indexOf(tray), 1));
    this.icons.push(tray);
    return tray;
  }

  async isShown(): Promise<boolean> {
    return this.hasPlace;
  }
}

export class MemoryTray extends Emitter<TrayEvents> implements Tray {
  readonly iconPng: Uint8Array;
  toolTip = '';
  title = '';
  menu: MenuItem[] = [];
  #openMenu: MenuItem[] | undefined;
  readonly destroy: () => void;

  constructor(iconPng: Uint8Array, destroy: () => void) {
    super();
    this.iconPng = iconPng;
    this.destroy = destroy;
  }

  setToolTip(text: string): void {
    this.toolTip = text;
  }

  setTitle(text: string): void {
    this.title = text;
  }

  setContextMenu(items: MenuItem[]): void {
    this.menu = items;
  }

  /** The user opens the menu. It stays as it is now, even if the application changes it. */
  open(): void {
    this.#openMenu = this.menu;
  }

  /** In the open menu, else in the newest. False when it has no such item, or a grey one. */
  chooseMenu(label: string): boolean {
    const menu = this.#openMenu ?? this.menu;
    this.#openMenu = undefined;
    return chooseItem(menu, label);
  }
}

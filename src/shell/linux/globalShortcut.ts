import type { GlobalShortcut } from '../desktop.ts';
import type { HostProcess } from './hostProcess.ts';

export class LinuxGlobalShortcut implements GlobalShortcut {
  readonly #host: HostProcess;
  readonly #bound = new Map<string, () => void>();

  constructor(host: HostProcess) {
    this.#host = host;
  }

  async register(accelerator: string, pressed: () => void): Promise<boolean> {
    if (this.#bound.has(accelerator)) return false;
    const free = await this.#host.ask('bindShortcut', accelerator);
    if (free) this.#bound.set(accelerator, pressed);
    // In a Wayland session the keys come only while an X program has the keyboard.
    return free && !process.env.WAYLAND_DISPLAY;
  }

  unregister(accelerator: string): void {
    if (this.#bound.delete(accelerator)) this.#host.tell('unbindShortcut', accelerator);
  }

  restore(): void {
    for (const accelerator of this.#bound.keys()) this.#host.tell('bindShortcut', accelerator);
  }

  pressed(accelerator: string): void {
    this.#bound.get(accelerator)?.();
  }
}

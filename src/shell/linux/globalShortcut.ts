import type { ShortcutWorks } from '../../shared/values.ts';
import type { GlobalShortcut } from '../desktop.ts';
import type { HostProcess } from './hostProcess.ts';

export class LinuxGlobalShortcut implements GlobalShortcut {
  readonly #host: HostProcess;
  readonly #bound = new Map<string, () => void>();

  constructor(host: HostProcess) {
    this.#host = host;
  }

  async register(accelerator: string, pressed: () => void): Promise<ShortcutWorks> {
    if (this.#bound.has(accelerator) || !(await this.#host.ask('bindShortcut', accelerator))) return 'never';
    this.#bound.set(accelerator, pressed);
    return process.env.WAYLAND_DISPLAY ? 'sometimes' : 'always';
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

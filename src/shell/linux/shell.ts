/*
 * Has the host open addresses, files and folders for the user. The three methods differ in how a
 * failure reaches the caller: as a rejection, as a text or only in the log.
 */
import { messageOf } from '../../shared/messageOf.ts';
import type { Shell } from '../desktop.ts';
import type { HostProcess } from './hostProcess.ts';

export class LinuxShell implements Shell {
  readonly #host: HostProcess;

  constructor(host: HostProcess) {
    this.#host = host;
  }

  openExternal(url: string): Promise<void> {
    return this.#host.ask('openAddress', url);
  }

  openPath(path: string): Promise<string> {
    // Never rejects because of the host: success gives an empty string, a failure its message.
    return this.#host.ask('openFile', path).then(() => '', messageOf);
  }

  showItemInFolder(path: string): void {
    this.#host.ask('showInFolder', path).catch((error) => console.error('[desktop]', messageOf(error)));
  }
}

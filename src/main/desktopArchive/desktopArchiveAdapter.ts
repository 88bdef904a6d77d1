import type { DesktopArchiveResult } from '../../shared/petWindow.ts';
import type { App } from '../../shell/desktop.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import type { Port } from '../ports/table.ts';
import { archiveDesktopItems } from './archive.ts';

export interface DesktopArchiveGiven {
  resolveDesktopPath(): string;
  storeDesktopArchiveFolderName(name: string): void;
  setDesktopArchiveActive(active: boolean): void;
}

/** Files away what is dropped on the pet. */
export class DesktopArchiveAdapter implements Port<'desktopArchive'> {
  readonly #given: DesktopArchiveGiven;
  /** Two requests at once could both find the same name free. */
  readonly #queue = new SerialQueue();

  constructor(given: DesktopArchiveGiven) {
    this.#given = given;
  }

  archiveDroppedItems(request: { folderName: string; sourcePaths: readonly string[] }): Promise<DesktopArchiveResult> {
    const { folderName, sourcePaths } = request;
    const paths = [...sourcePaths];
    return this.#queue.run(() =>
      archiveDesktopItems({ desktopPath: this.#given.resolveDesktopPath(), folderName, sourcePaths: paths }),
    );
  }

  setFolderName(name: string): void {
    this.#given.storeDesktopArchiveFolderName(name);
  }

  setActive(active: boolean): void {
    this.#given.setDesktopArchiveActive(active);
  }
}

/** The user's desktop folder, or in a development run the folder that stands in for it. */
export function resolveDesktopPath(
  app: Pick<App, 'getPath'>,
  testSwitches: Readonly<Record<string, string | undefined>>,
): string {
  return testSwitches.VANTREL_E2E_DESKTOP_DIR || app.getPath('desktop');
}

import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { apiVersion, Plugin, type TAbstractFile, TFile } from 'obsidian';
import { EventWriter, newEventId } from '../../src/main/applicationRuntime/eventWriter.ts';
import { systemClock } from '../../src/shared/clock.ts';
import type { Off } from '../../src/shared/emitter.ts';

/** Obsidian saves every few seconds while the user types. A note counts as finished after so long without a change. */
const quietMs = 10_000;

/** Tells the pet that a note was created, opened or changed. It has no settings, since those would be another file. */
export default class VantrelPalLinking extends Plugin {
  /** Notes that are being written, with the timer of each. */
  readonly #unfinished = new Map<TAbstractFile, Off>();
  #writer: EventWriter | undefined;

  override onload(): void {
    const installationId = readInstallationId();
    // The vault may have been copied from another computer, and there is no pet on this one.
    if (!installationId) return;
    const source = { extensionVersion: this.manifest.version, hostVersion: apiVersion, installationId };
    this.#writer = new EventWriter({ source: { application: 'obsidian', ...source } });
    this.#writer.start();
    this.registerEvent(this.app.workspace.on('quit', (tasks) => tasks.addPromise(this.#end())));
    // Before that, Obsidian reports every existing note as created.
    this.app.workspace.onLayoutReady(() => this.#listen());
  }

  override onunload(): void {
    void this.#end();
  }

  #listen(): void {
    if (!this.#writer) return;
    const { vault, workspace } = this.app;
    this.registerEvent(vault.on('create', (file) => isNote(file) && this.#report('note.created')));
    this.registerEvent(vault.on('modify', (file) => isNote(file) && this.#isWriting(file)));
    this.registerEvent(vault.on('delete', (file) => this.#forget(file)));
    this.registerEvent(workspace.on('file-open', (file) => isNote(file) && this.#report('note.opened')));
  }

  #isWriting(note: TAbstractFile): void {
    this.#forget(note);
    const whenQuiet = systemClock.after(quietMs, () => {
      this.#unfinished.delete(note);
      this.#report('note.modified');
    });
    this.#unfinished.set(note, whenQuiet);
  }

  #forget(file: TAbstractFile): void {
    this.#unfinished.get(file)?.();
    this.#unfinished.delete(file);
  }

  #report(type: 'note.created' | 'note.modified' | 'note.opened'): void {
    this.#writer?.report(type, newEventId());
  }

  async #end(): Promise<void> {
    const writer = this.#writer;
    this.#writer = undefined;
    for (const note of this.#unfinished.keys()) this.#forget(note);
    await writer?.end();
  }
}

/** False for pictures and folders. */
const isNote = (file: TAbstractFile | null): boolean => file instanceof TFile && file.extension === 'md';

function readInstallationId(): string | undefined {
  try {
    const path = join(homedir(), '.vantrel-pal/obsidian-integration-v1/installation-id');
    return /^[0-9a-f]{32}$/.exec(readFileSync(path, 'utf8').trim())?.[0];
  } catch {
    return undefined;
  }
}

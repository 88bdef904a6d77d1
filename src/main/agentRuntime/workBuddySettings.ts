/** The settings of WorkBuddy belong to the user: we change only our own hooks in them. */

import { readFileSync, readlinkSync, realpathSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { isPlainRecord } from '../../shared/json.ts';
import { decodeUtf8 } from '../base/canonicalJson.ts';
import type { Disk } from '../base/disk.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { isMissing, statusOf } from '../base/realFile.ts';

type Settings = Record<string, unknown>;
type Hooks = Record<string, unknown[]>;

/** Marks a hook as ours. Those of another copy of the pet, which keeps its files elsewhere, count too. */
const ownScript = '/agent-runtime/workbuddy-marketplace/plugins/vantrel-pal/scripts/lifecycle-hook.cjs';

/** Keeps numbers as they are written, since JavaScript cannot hold all of them. */
export function parseWorkBuddySettings(bytes: Buffer | undefined): Settings {
  if (!bytes?.length) return {};
  const text = decodeUtf8(bytes);
  const settings: unknown = JSON.parse(text, (_, value, { source }) =>
    typeof value === 'number' && source ? JSON.rawJSON(source) : value,
  );
  if (!isPlainRecord(settings)) throw new Error('WORKBUDDY_SETTINGS_INVALID');
  return settings;
}

function hooksOf({ hooks = {} }: Settings): Hooks {
  if (!isPlainRecord(hooks) || !Object.values(hooks).every(Array.isArray)) throw new Error('WORKBUDDY_HOOKS_INVALID');
  return hooks as Hooks;
}

const commandsOf = (entry: unknown): unknown[] =>
  isPlainRecord(entry) && Array.isArray(entry.hooks) ? entry.hooks : [];

const isOwn = (hook: unknown): boolean =>
  isPlainRecord(hook) && typeof hook.command === 'string' && hook.command.replaceAll('\\', '/').includes(ownScript);

export const hasOwnHooks = (settings: Settings): boolean =>
  Object.values(hooksOf(settings)).some((entries) => entries.flatMap(commandsOf).some(isOwn));

/** Whether each of the events runs exactly this command. */
export const runsAt = (settings: Settings, events: readonly string[], command: string): boolean =>
  events.every((event) =>
    (hooksOf(settings)[event] ?? [])
      .flatMap(commandsOf)
      .some((hook) => isPlainRecord(hook) && hook.type === 'command' && hook.command === command),
  );

/** Keeps hooks that the user has added beside one of ours. */
function withoutOwn(entries: readonly unknown[]): unknown[] {
  return entries.flatMap((entry) => {
    const hooks = commandsOf(entry);
    const others = hooks.filter((hook) => !isOwn(hook));
    if (others.length === hooks.length) return [entry];
    return others.length > 0 ? [{ ...(entry as Settings), hooks: others }] : [];
  });
}

export function removeWorkBuddyHooks(settings: Settings): Settings {
  const kept = Object.entries(hooksOf(settings)).flatMap(([event, entries]) => {
    const others = withoutOwn(entries);
    return others.length > 0 ? [[event, others]] : [];
  });
  const { hooks: _, ...rest } = settings;
  return kept.length > 0 ? { ...settings, hooks: Object.fromEntries(kept) } : rest;
}

/** Puts our hooks after those of others. */
export function mergeWorkBuddyHooks(settings: Settings, ours: Hooks): Settings {
  const others = removeWorkBuddyHooks(settings);
  const hooks = { ...hooksOf(others) };
  for (const [event, entries] of Object.entries(ours)) hooks[event] = [...(hooks[event] ?? []), ...entries];
  return { ...others, hooks };
}

export class WorkBuddySettingsFile {
  readonly #path: string;
  readonly #disk: Disk;

  constructor(path: string, disk: Disk) {
    this.#path = path;
    this.#disk = disk;
  }

  /** Undefined for a missing file. Throws when it cannot be read. */
  read(): Buffer | undefined {
    try {
      return readFileSync(this.#path);
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  write(settings: Settings): void {
    this.#put(`${JSON.stringify(settings, null, 2)}\n`);
  }

  /** Writes back what `read` returned, byte for byte. */
  restore(earlier: Buffer | undefined): void {
    const current = this.read();
    if (earlier ? current?.equals(earlier) : !current) return;
    if (earlier) this.#put(earlier);
    else this.#disk.remove(targetOf(this.#path));
  }

  #put(content: string | Buffer): void {
    writePrivateFile(targetOf(this.#path), content, { disk: this.#disk });
  }
}

/** Follows symbolic links, also to a file that does not exist yet. */
function targetOf(path: string): string {
  if (!statusOf(path)?.isSymbolicLink()) return path;
  try {
    return realpathSync(path);
  } catch (error) {
    if (!isMissing(error)) throw error;
    return targetOf(resolve(realpathSync(dirname(path)), readlinkSync(path)));
  }
}

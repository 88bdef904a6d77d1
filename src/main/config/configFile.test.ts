/*
 * Damages a good settings file at random, by bytes or by JSON values, and checks that at least
 * three of four chosen settings survive the next start. fast-check draws the damage, editText or
 * changeValue applies it, and openConfigFile has to cope with the result, helped by the backup.
 * Both files are written anew before each run, so runs do not build on one another.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import fc from 'fast-check';
import { expect, test, vi } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { systemDisk } from '../base/disk.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { providerPresets } from '../modelProviders/presets.ts';
import type { AppConfig } from './appConfig.ts';
import { openConfigFile } from './configFile.ts';
import { parseConfig } from './storedConfig.ts';

/** `MUTATIONS=100000` for a thorough run. */
const runs = Number(process.env.MUTATIONS ?? 300);

interface Edit {
  at: number;
  remove: number;
  insert: Uint8Array;
}

function editText(text: string, { at, remove, insert }: Edit): Uint8Array {
  const bytes = Buffer.from(text);
  // The remainder keeps the position inside the text: 250 in 100 bytes becomes 50. Removing past
  // the end is harmless, as subarray stops there.
  const start = at % bytes.length;
  return Buffer.concat([bytes.subarray(0, start), insert, bytes.subarray(start + remove)]);
}

interface Change {
  pick: number;
  action: 'remove' | 'rename' | 'replace';
  value: unknown;
}

/** Every place in a JSON value, by the object that holds it. */
function places(value: unknown): [holder: Record<string, unknown>, key: string][] {
  if (typeof value !== 'object' || value === null) return [];
  const holder = value as Record<string, unknown>;
  return Object.keys(holder).flatMap((key) => [[holder, key] as [typeof holder, string], ...places(holder[key])]);
}

function changeValue(text: string, { pick, action, value }: Change): string {
  const content = JSON.parse(text);
  const all = places(content);
  // The good file holds an object with keys, so the list is not empty and the remainder picks an
  // existing place.
  const [holder, key] = all[pick % all.length]!;
  // A rename also reaches the delete below, since only 'replace' skips it: petPos ends up as
  // petPoss alone.
  if (action === 'rename') holder[`${key}s`] = holder[key];
  if (action === 'replace') holder[key] = value;
  else delete holder[key];
  return JSON.stringify(content);
}

const edit = fc.record({ at: fc.nat(), remove: fc.nat(30), insert: fc.uint8Array({ maxLength: 10 }) });
const change = fc.record({
  pick: fc.nat(),
  action: fc.constantFrom('remove', 'rename', 'replace'),
  value: fc.oneof(
    fc.constantFrom(null, '', 0, -1, 2, 5, 1e308, Number.MAX_SAFE_INTEGER, {}, [], '__proto__', '2025-01-01T00:00:00Z'),
    fc.jsonValue(),
  ),
});
test('no damage to the file makes a start fail, brings back defaults or costs the good backup', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const path = join(temporaryFolder(), 'config.json');
  // Flushing can be left out, because the test reads the files back through the running system and
  // no power is cut.
  const disk = { ...systemDisk, flush: () => {}, flushFolder: () => {} };
  const clock = new ManualClock();
  const open = () => openConfigFile({ path, hasPriorLaunch: true, presets: providerPresets, clock, disk });
  /** How many of these settings survived. A mutation touches one of them at most. */
  const own = ({ petScale, petTossEnabled, desktopArchiveFolderName, petPos }: AppConfig) =>
    [petScale === 2, !petTossEnabled, desktopArchiveFolderName === 'Nest', petPos?.x === 77].filter(Boolean).length;
  const settings = { petScale: 2, petTossEnabled: false, desktopArchiveFolderName: 'Nest', petPos: { x: 77, y: 7 } };

  const first = open();
  first.update(({ config }) => void Object.assign(config, settings));
  // The backup holds the state before the latest change, so this second change is what brings the
  // four settings into it.
  first.update(({ config }) => void Object.assign(config, { dockMode: 'always' }));
  const [good, backup] = [readFileSync(path, 'utf8'), readFileSync(`${path}.bak`, 'utf8')];
  const damaged = fc.oneof(
    edit.map((details) => editText(good, details)),
    change.map((details) => changeValue(good, details)),
  );

  fc.assert(
    fc.property(damaged, (content) => {
      writeFileSync(path, content);
      writeFileSync(`${path}.bak`, backup);
      clock.advance(1);
      const state = open();
      // Setting petScale to 5 breaks its limit of 4 and may cost that one setting, but the other
      // three must remain.
      expect(own(state.current.config)).toBeGreaterThanOrEqual(3);
      // Even an update that changes nothing writes the file, so the loop checks what is saved
      // after the damage, and that the backup is still good.
      state.update(() => {});
      for (const kept of [path, `${path}.bak`]) {
        expect(own(parseConfig(readFileSync(kept, 'utf8'), providerPresets).config)).toBeGreaterThanOrEqual(3);
      }
    }),
    { numRuns: runs },
  );
}, 600_000);

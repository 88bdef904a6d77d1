/*
 * Tests the settings store through real files in a temporary folder, from the first start over
 * migration, damage and sudden death to the handling of API keys. Most tests write a file, open a
 * store on it and compare both the public view and the JSON on disk; opening again stands for the
 * next start. The secret storage is one object shared by the tests, and some of them change it.
 */
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { filesWith } from '../../../test/harness/filesWith.ts';
import { ManualClock } from '../../shared/clock.ts';
import { systemDisk } from '../base/disk.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { providerPresets } from '../modelProviders/presets.ts';
import { type ConfigStoreGiven, initConfigStore } from './configStore.ts';
import { getManagedPersona, knownShippedPersonas } from './personas.ts';

let folder: string;
let file: string;
/**
 * One spy serves the whole file and is cleared before each test, so a test that expects no
 * complaint counts only its own.
 */
const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, 'config.json');
  complaints.mockClear();
});

/**
 * Sealing just reverses the bytes. That is enough to tell a sealed key from a plain one in the
 * file, and it can be undone.
 */
const storage = {
  isAvailable: true,
  // The flag is read at each call, so a test can make the storage unavailable while a store is
  // open.
  isEncryptionAvailable: () => storage.isAvailable,
  isAsyncEncryptionAvailable: async () => storage.isAvailable,
  encryptString: (text: string) => Buffer.from(text).reverse(),
  decryptString: (sealed: Uint8Array) => Buffer.from(sealed).reverse().toString(),
};

/**
 * The given values come last and replace the defaults. The clock starts at 2 January 2026, which
 * is the updatedAt that the first test expects.
 */
const open = (given: Partial<ConfigStoreGiven> = {}) =>
  initConfigStore({
    userDataDirectory: folder,
    hasPriorLaunch: false,
    presets: providerPresets,
    safeStorage: storage,
    system: { getPreferredSystemLanguages: () => ['de-DE', 'en_GB'], getLocale: () => 'de' },
    clock: new ManualClock(Date.UTC(2026, 0, 2)),
    ...given,
  });

const read = (path = file) => JSON.parse(readFileSync(path, 'utf8'));
const write = (content: unknown, path = file) => writeFileSync(path, JSON.stringify(content));
const envelope = (schemaVersion: number, config: object, revision = 7) => ({
  schemaVersion,
  revision,
  updatedAt: '2025-01-01T00:00:00.000Z',
  config,
});
const names = (mossbell: string, brindel = '莓果果') => ({ mossbell, brindel });

test('a first start writes fresh settings, a later one without them greets an old friend', () => {
  const store = open();
  // Opening alone has already written the file once, hence revision 1.
  expect(read()).toMatchObject({ schemaVersion: 5, revision: 1, updatedAt: '2026-01-02T00:00:00.000Z' });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // A new user gets the introduction, as its version is 0, but no announcement, as that one counts
  // as seen.
  expect(store.getGuideState()).toEqual({ onboardingVersion: 0, brindelAnnouncementVersion: 1 });
  // The system languages are 'de-DE' and 'en_GB', and the result is 'en'.
  expect(store.getPublicConfig()).toMatchObject({ languagePreference: 'system', effectiveLanguage: 'en' });
  expect(store.getPublicConfig().providers.map(({ model }) => model)).toEqual([
    'deepseek-v4-flash',
    'qwen-plus',
    'moonshot-v1-8k',
    'glm-4-flash',
    'doubao-pro-32k',
    'deepseek-ai/DeepSeek-V3',
    'gpt-4o',
    'gemini-2.5-flash',
    'claude-sonnet-5',
  ]);
  const written = readFileSync(file, 'utf8');
  expect(open().getPublicConfig()).toEqual(store.getPublicConfig());
  // A second start with sound, current settings must not write. Otherwise the revision would go up
  // here.
  expect(readFileSync(file, 'utf8')).toBe(written);

  // Only one write has happened, so there is no backup to load instead. With a prior launch, the
  // missing file leads to the upgrade defaults, where the two versions are the other way round.
  rmSync(file);
  expect(open({ hasPriorLaunch: true }).getGuideState()).toEqual({
    onboardingVersion: 1,
    brindelAnnouncementVersion: 0,
  });
});

const deepseekOf = (store: ReturnType<typeof open>) => store.getPublicConfig().providers[0]!;

const consent = { chatHistoryMode: 'encrypted', chatHistoryConsentVersion: 1 };
// The last column is the revision after opening. Bare settings carry none, so the first write
// makes it 1, while the envelopes carry 7 and come back as 8. A single old name goes to mossbell,
// but when brindel is the active character, both get it.
test.each<[string, unknown, object, number]>([
  [
    'bare settings without a version',
    { petName: 'X', petScale: 2, somethingOld: true },
    { petNames: names('X'), petScale: 2, languagePreference: 'zh', onboardingVersion: 1, chatHistoryMode: 'unasked' },
    1,
  ],
  [
    'one name for whoever is there',
    { petName: 'X', activeCharacterId: 'brindel' },
    { petNames: names('X', 'X'), petName: 'X' },
    1,
  ],
  [
    'version 2 with a persona of ours',
    envelope(2, { persona: knownShippedPersonas[6] }),
    { persona: getManagedPersona('zh'), personaMode: 'managed', personaVersion: 3, brindelAnnouncementVersion: 0 },
    8,
  ],
  [
    'version 3 with a persona of the user',
    envelope(3, { ...consent, persona: 'You are my boat.' }),
    { ...consent, persona: 'You are my boat.', personaMode: 'legacy-custom', personaVersion: 0 },
    8,
  ],
  [
    'version 4 with an outdated persona',
    envelope(4, { ...consent, persona: 'Old', personaMode: 'managed', personaVersion: 2 }),
    { persona: getManagedPersona('zh'), personaVersion: 3, petNames: names('绒绒团') },
    8,
  ],
])('%s is brought up to date at once', (_name, stored, expected, revision) => {
  write(stored);
  // No setting is changed here: the migration itself has to cause the write.
  open();
  const { config, ...rest } = read();
  expect(rest).toMatchObject({ schemaVersion: 5, revision });
  expect(config).toMatchObject(expected);
  expect(config).not.toHaveProperty('somethingOld');
  // An older version is not damage, so nothing may be reported.
  expect(complaints).not.toHaveBeenCalled();
});

// The records stand in another order than the presets, and each has a different flaw: 'mine' lacks
// an origin, 'gemini' has a plain key and an outdated model, and the key of 'deepseek' belongs to
// another host.
test('providers of older settings keep their place, their keys and a model that still exists', () => {
  const record = { label: 'L', format: 'openai', baseURL: 'https://api.example.org/v1', model: 'm', enabled: true };
  write({
    providers: [
      { ...record, id: 'mine', apiKeyEnc: 'enc:AA==', colour: 'red' },
      { ...record, id: 'gemini', model: 'gemini-3.6-flash', apiKeyEnc: 'raw:secret', apiKeyOrigin: 'x' },
      { ...record, id: 'deepseek', model: 'gemini-3.6-flash', apiKeyEnc: 'enc:AA==', apiKeyOrigin: 'https://b.org' },
    ],
  });
  const views = open().getPublicConfig().providers;
  expect(views.filter(({ hasKey }) => hasKey).map(({ id }) => id)).toEqual(['mine']);
  const { providers } = read().config;
  // The presets come first in their own order, and the user's provider follows at index 9.
  expect(providers.map(({ id }: { id: string }) => id)).toEqual([...providerPresets.map(({ id }) => id), 'mine']);
  // The same model name stays here, because it is replaced only for 'gemini'.
  expect(providers[0]).toMatchObject({ label: 'L', model: 'gemini-3.6-flash' });
  // An exact comparison: with the plain key, its origin 'x' must go as well.
  expect(providers[7]).toEqual({ ...record, id: 'gemini', model: 'gemini-2.5-flash' });
  // The missing origin was filled in from the base URL, and the unknown field 'colour' is gone.
  expect(providers[9]).toEqual({
    ...record,
    id: 'mine',
    apiKeyEnc: 'enc:AA==',
    apiKeyOrigin: 'https://api.example.org',
  });
});

test('a key that an early version stored in the clear is gone after the next start, wherever it lay', () => {
  const record = { id: 'old', label: 'L', format: 'openai', baseURL: 'https://a.org', model: 'm', enabled: true };
  const settings = { providers: [{ ...record, apiKeyEnc: 'raw:sk-"plain"' }] };
  // The places build on one another. The third file is cut off in the middle of the key, so the
  // provider expected below must come from the backup that the earlier rounds left. The quotes
  // within the first key are escaped in JSON, and the search has to get past them.
  const places: (() => void)[] = [
    () => write(settings),
    () => write(settings, `${file}.bak`),
    () => writeFileSync(file, '{"apiKeyEnc": "raw:sk-plain'),
  ];
  for (const place of places) {
    place();
    expect(open().getPublicConfig().providers.at(-1)).toMatchObject({ id: 'old', hasKey: false });
    // Covers the whole folder, including a damaged file that was put aside.
    expect(filesWith('plain', folder)).toEqual([]);
  }
});

test('unreadable settings give way to the backup, which is never overwritten by them', () => {
  const store = open();
  // Two changes are needed: the second moves 'Before' into the backup, and that name later shows
  // that the backup was used.
  store.storePetName('Before');
  store.storePetName('After');
  const good = read();
  const unreadable: [string, unknown][] = [
    ['no settings at all', 'hello'],
    ['a key beside the settings', { ...good, extra: 1 }],
    ['a version of the future', { ...good, schemaVersion: 6 }],
    ['a history without consent', { ...good, config: { ...good.config, chatHistoryMode: 'session' } }],
    ['a name for nobody', { ...good, config: { ...good.config, petNames: { ...names('A'), ghost: 'B' } } }],
  ];
  // Kept as text, so that the comparison below notices a rewrite even if the settings were equal.
  const backup = readFileSync(`${file}.bak`, 'utf8');
  for (const [name, content] of unreadable) {
    write(content);
    // With a failing flush the backup is still loaded, but it cannot be written back. The start
    // must succeed all the same and leave the unreadable file as it was.
    const fullDisk = { ...systemDisk, flush: () => expect.fail('No space left') };
    expect([name, open({ disk: fullDisk }).getPetName()]).toEqual([name, 'Before']);
    expect([name, read()]).toEqual([name, content]);
    // Now the disk works: the start restores the main file from the backup and leaves the backup
    // byte for byte the same.
    expect([name, open().getPetName()]).toEqual([name, 'Before']);
    expect([name, read().config.petName, readFileSync(`${file}.bak`, 'utf8')]).toEqual([name, 'Before', backup]);
  }
  const aside = readdirSync(folder).filter((entry) => entry.startsWith('config.corrupt-'));
  // Each content was opened twice but put aside once, as the start with the full disk left it in
  // place. Reading the files also proves that they are still whole JSON.
  expect(aside.map((entry) => read(join(folder, entry)))).toHaveLength(unreadable.length);

  write('broken');
  write('broken too', `${file}.bak`);
  const fresh = open({ hasPriorLaunch: true });
  // With both files broken the defaults apply but are not written, because the settings count as
  // new only if there was no file before loading. The first change creates the file again.
  expect([fresh.getPetName(), existsSync(file)]).toEqual(['绒绒团', false]);
  fresh.storePetName('New');
  expect(open().getPetName()).toBe('New');
});

test('killed at any moment of a start or a change, the next start has the old settings or the new', () => {
  const prepare = {
    'sound settings': () => {},
    'settings of an older version': () => write(envelope(2, { petName: 'Old' })),
    'unreadable settings': () => writeFileSync(file, '{"schemaVersion": 5, "rev'),
  };
  for (const [name, change] of Object.entries(prepare)) {
    let kills = 0;
    // Each round lets the disk live a little longer, until one outlives the start and the change.
    for (let isKilled = true; isKilled; kills++) {
      rmSync(folder, { recursive: true });
      open().storePetName('Old');
      // The second write puts 'Old' into the backup too. With one write the backup would hold the
      // default name, and a fall back to it would fail the test.
      open().storePetName('Old');
      change();
      const disk = new MortalDisk(kills);
      try {
        open({ disk }).storePetName('New');
      } catch {}
      // The error itself says nothing about the outcome, so it is swallowed above and the disk is
      // asked whether it died.
      isKilled = disk.isDead;
      const next = open().getPetName();
      // Name and count are compared as well, so that a failure shows at which step it happened. A
      // run that was not killed must have saved 'New'.
      expect([name, kills, next]).toEqual([name, kills, isKilled ? expect.stringMatching(/^(Old|New)$/) : 'New']);
    }
    // Makes sure that the loop really interrupted several steps and did not end at once.
    expect(kills).toBeGreaterThan(8);
  }
});

test('a change that cannot be written, or could not be read again, has not happened', () => {
  const disk = new MortalDisk();
  const store = open({ disk });
  const before = store.getPublicConfig();
  const written = readFileSync(file, 'utf8');
  // JSON would store NaN as null, and the next start could not read that position.
  expect(() => store.setPetPosition(Number.NaN, 0, 220, {})).toThrow();
  // One character more than the limit of 64.
  expect(() => store.storePetName('x'.repeat(65))).toThrow();
  // Breaks the step that puts the new file in place of the old one.
  disk.rename = () => {
    throw new Error('No space left');
  };
  expect(() => store.storePetTossEnabled(false)).toThrow('保存配置失败，请检查磁盘空间和目录权限');
  // The settings in memory must be the old ones too, or they would differ from the file until the
  // next start.
  expect([store.getPublicConfig(), store.getPetPosition()]).toEqual([before, null]);
  expect(readFileSync(file, 'utf8')).toBe(written);
  // The failed write leaves no temporary file behind.
  expect(readdirSync(folder)).toEqual(['config.json']);

  // A failure to flush the folder comes after the new file is in place. It is only reported, not
  // thrown, so the change stands in memory and on disk.
  const forgetful = open({ disk: { ...systemDisk, flushFolder: () => expect.fail('Input/output error') } });
  forgetful.storeDockMode('always');
  expect([forgetful.getPublicConfig().dockMode, read().config.dockMode]).toEqual(['always', 'always']);
});

test('a key in a locked store counts until the user has opened it, and then only if it is still there', async () => {
  open().activateTestedProvider('deepseek', { baseURL: 'https://a.org', model: 'm', apiKey: 'sk-secret' });
  // Each row gives the user's answer, whether the secret has vanished, and the key expected
  // afterwards.
  for (const [answer, isLost, apiKey] of [
    ['declines', false, undefined],
    ['opens', false, 'sk-secret'],
    ['opens', true, undefined],
  ] as const) {
    let isLocked = true;
    const safeStorage = {
      ...storage,
      isEncryptionAvailable: () => !isLocked,
      // Asking is what unlocks: before this call the store counts as locked, afterwards it depends
      // on the answer.
      async isAsyncEncryptionAvailable() {
        isLocked = answer === 'declines';
        return !isLocked;
      },
      // The error does not reach the caller, since decryptApiKey turns it into an empty key.
      decryptString: (sealed: Uint8Array) =>
        isLocked || isLost ? expect.fail('No such secret') : storage.decryptString(sealed),
    };
    const store = open({ safeStorage });
    const hasKey = () => store.getPublicConfig().providers[0]?.hasKey;
    // The order matters: hasKey is read while the store is still locked, when even a lost key
    // counts. openActiveKey tells whether the store opened, not whether the key was found.
    expect([hasKey(), await store.openActiveKey()]).toEqual([true, answer === 'opens']);
    // After a refusal the key still counts but cannot be used. Only an open store without the
    // secret makes it count as gone.
    expect([hasKey(), store.getActiveProvider()?.apiKey]).toEqual([!isLost, apiKey]);
  }
});

test('a key is sealed, stays with the host it was given for, and counts nowhere else', () => {
  const store = open();
  const deepseek = () => deepseekOf(store);
  const move = (baseURL: string) => store.storeProviderUpsert({ ...deepseek(), baseURL });
  store.setProviderKey('deepseek', 'sk-secret');
  // An unknown provider is passed over without an error.
  store.setProviderKey('nobody', 'sk-secret');
  expect(store.getProviderWithKey('deepseek')?.apiKey).toBe('sk-secret');
  expect(readFileSync(file, 'utf8')).not.toContain('sk-secret');
  // Storing a key does not make its provider the active one.
  expect(store.getActiveProvider()).toBeNull();

  // Only the path changes, so scheme, host and port still match the stored origin.
  move('https://api.deepseek.com/beta');
  expect(deepseek().hasKey).toBe(true);
  const sameHost = { baseURL: 'https://api.deepseek.com/v2', model: 'deepseek-v4-pro' };
  // Without a new key the stored one would have to serve, and that belongs to another host.
  expect(store.activateTestedProvider('deepseek', { ...sameHost, baseURL: 'https://example.org' })).toBe(false);
  expect(store.activateTestedProvider('deepseek', sameHost)).toBe(true);
  expect(store.getActiveProvider()).toEqual({ id: 'deepseek', format: 'openai', ...sameHost, apiKey: 'sk-secret' });

  // The port is part of the origin, so 444 instead of the default separates the key from its host.
  move('https://api.deepseek.com:444/v2');
  expect([deepseek().hasKey, store.getActiveProvider()]).toEqual([false, null]);
  expect(JSON.stringify(read().config)).not.toContain('enc:');
  // Going back to the old address does not help, because the key was deleted and not just ignored.
  expect(store.activateTestedProvider('deepseek', sameHost)).toBe(false);

  storage.isAvailable = false;
  const unavailable = '系统安全存储不可用，无法安全保存 API Key';
  expect(() => store.setProviderKey('qwen', 'sk-new')).toThrow(unavailable);
  expect(() => store.activateTestedProvider('qwen', { ...sameHost, apiKey: 'sk-new' })).toThrow(unavailable);
  storage.isAvailable = true;
  // The refused activation left no trace: neither its model nor its base URL was saved.
  expect(store.getProviderWithKey('qwen')).toMatchObject({ model: 'qwen-plus', apiKey: '' });

  // A key given along with the new address belongs to that host, so here the change of host is
  // accepted.
  expect(store.activateTestedProvider('claude', { ...sameHost, apiKey: 'sk-new' })).toBe(true);
  expect(store.getActiveProvider()).toMatchObject({ id: 'claude', ...sameHost, apiKey: 'sk-new' });
  storage.decryptString = () => expect.fail('Sealed on another machine');
  // A key that cannot be decrypted leaves no active provider, while the provider itself can still
  // be read, with an empty key.
  expect([store.getActiveProvider(), store.getProviderWithKey('claude')?.apiKey]).toEqual([null, '']);
});

test.each<[string, (store: ReturnType<typeof open>) => void]>([
  ['cleared', (store) => store.setProviderKey('deepseek', '')],
  ['replaced', (store) => store.setProviderKey('deepseek', 'sk-new')],
  [
    'left behind with its host',
    (store) => store.storeProviderUpsert({ ...deepseekOf(store), baseURL: 'https://b.org' }),
  ],
])('a key that was %s is in no file any more, and damage does not bring it back', (_name, takeOut) => {
  const store = open();
  store.setProviderKey('deepseek', 'sk-leaked');
  // This further change carries the sealed key into the backup, so that taking it out has two
  // files to clean.
  store.storePetName('Moss');
  // The search is for the sealed text, as the plain key never stands in a file.
  const sealed = read().config.providers[0].apiKeyEnc;
  takeOut(store);
  expect(filesWith(sealed, folder)).toEqual([]);
  writeFileSync(file, 'damaged');
  const next = open();
  expect([next.getProviderWithKey('deepseek')?.apiKey, next.getPetName()]).not.toContain('sk-leaked');
  // The name comes from the backup, which shows that the backup was rewritten without the key and
  // not simply deleted.
  expect(next.getPetName()).toBe('Moss');
});

test('each character has its own name and voice; a persona of the user speaks for both', () => {
  write(envelope(3, { ...consent, persona: 'You are my boat.', languagePreference: 'en' }));
  const store = open();
  store.storePetName('Moss');
  store.storeActiveCharacter('brindel');
  // The name changes with the character, but the user's own persona stays.
  expect([store.getPetName(), store.getPersona()]).toEqual(['莓果果', 'You are my boat.']);
  store.resetManagedPersona();
  // After the reset the persona follows the character and the language, here English from the
  // settings unless another is asked for.
  expect(store.getPersona()).toBe(getManagedPersona('en', 'brindel'));
  expect(store.getPersona('zh')).toBe(getManagedPersona('zh', 'brindel'));
  store.storePetName('');
  // The empty name is stored as it is, and the default name is filled in only on reading.
  expect([store.getPetName(), read().config.petNames]).toEqual(['莓果果', names('Moss', '')]);
  store.storeActiveCharacter('mossbell');
  expect(store.getPublicConfig()).toMatchObject({ activeCharacterId: 'mossbell', petName: 'Moss' });
});

test('a guide that was seen is noted once', () => {
  const store = open();
  expect(store.acknowledgeGuide('first-run')).toEqual({ onboardingVersion: 1, brindelAnnouncementVersion: 1 });
  // Neither call below may write: the first guide has just been noted, and a fresh start already
  // counts the announcement as seen.
  const { revision } = read();
  store.acknowledgeGuide('first-run');
  store.acknowledgeGuide('brindel-announcement');
  expect(read().revision).toBe(revision);
});

import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { MemorySecrets } from '../../shell/memory/secrets.ts';
import { FieldCipher, FieldCipherError } from './fieldCipher.ts';
import { Keyring, KeyringError, type KeyringGiven, type KeyringUnlockResult } from './keyring.ts';
import { MortalDisk } from './mortalDisk.fixture.ts';
import { StoreFolder } from './storeFolder.ts';
import { temporaryFolder } from './temporaryFolder.fixture.ts';

const place = () => ['here'];
let directory: string;
let storage: MemorySecrets;
// The store folder itself is not made here, so a test starts with neither a keyring nor a folder
// for it.
beforeEach(() => {
  directory = join(temporaryFolder(), 'store');
  storage = new MemorySecrets();
});

const path = (name: string) => join(directory, name);
const read = (name: string) => readFileSync(path(name), 'utf8');
const names = () => readdirSync(directory).sort();

/**
 * Each call gives a Keyring that remembers nothing of earlier ones, so whatever it finds comes
 * from the folder and the storage. The given options are spread last and replace the defaults.
 */
function openKeyring(options: Partial<KeyringGiven<FieldCipher>> = {}) {
  return new Keyring<FieldCipher>({
    folder: new StoreFolder(directory, 'notes.sqlite3'),
    storage,
    createCrypto: (key) => new FieldCipher(key, (reason, cause) => new FieldCipherError('', reason, cause)),
    fail: (reason, cause) => new KeyringError('', reason, cause),
    maxKeys: 2,
    // A fixed time makes the name of a kept damaged file predictable: keyring.corrupt-1700.json.
    now: () => 1700,
    onLateFailure: (error) => {
      throw error;
    },
    ...options,
  });
}

/** A store with one sealed text, and a way to see whether a later key still opens it. */
async function createSealed() {
  const handle = await openKeyring().create();
  const sealed = handle.crypto.seal('secret', place);
  // From here on the text can only be opened with a key that was read back from the store.
  handle.destroy();
  // A result that is not ready is returned as it is, so a failed comparison with 'secret' shows
  // the status and the reason.
  return (result: KeyringUnlockResult<FieldCipher>) =>
    result.status === 'ready' ? result.keyring.crypto.unseal(sealed, place) : result;
}

test('the key comes back, in files that only their owner reads, and never stands in them', async () => {
  expect(await openKeyring().unlock()).toEqual({ status: 'missing' });
  const opened = await createSealed();
  expect(opened(await openKeyring().unlock())).toBe('secret');
  // The mask removes the bits for the file type and leaves the permissions.
  expect([directory, path('keyring.json')].map((file) => statSync(file).mode & 0o777)).toEqual([0o700, 0o600]);
  // A second key would make everything sealed with the first unreadable, so creating must reject.
  await expect(openKeyring().create()).rejects.toMatchObject({ reason: 'existing-data' });
});

test('what the system wants wrapped anew is, and the old file becomes the backup', async () => {
  const opened = await createSealed();
  const before = read('keyring.json');
  storage.shouldReEncrypt = true;
  const result = await openKeyring().unlock();
  expect(result).toMatchObject({ recoveredFromBackup: false, rewrapped: true });
  expect(opened(result)).toBe('secret');
  // Comparing the whole text shows that the backup is the former file itself, not a new wrapping
  // of the same key.
  expect(read('keyring.json.bak')).toBe(before);
  storage.shouldReEncrypt = false;
  expect(await openKeyring().unlock()).toMatchObject({ rewrapped: false });
});

/**
 * Makes damage that is still valid JSON, so it is not the JSON parser but a later check that has
 * to notice it.
 */
const withKeys = (change: (document: { activeKeyId: string; keys: Record<string, string>[] }) => void) => {
  return (text: string) => {
    const document = JSON.parse(text);
    change(document);
    return JSON.stringify(document);
  };
};
// Each case aims at one check. The repeated id stays within the limit of two keys, so only the
// uniqueness rule can refuse it. 'AAAA' is valid Base64 but decodes to 3 bytes instead of 32,
// which shows only after unwrapping. Trailing spaces are valid JSON, so the last case depends on
// the size limit alone.
test.each<[string, (text: string) => string]>([
  ['cut short', (text) => text.slice(0, 100)],
  ['a key id twice', withKeys(({ keys }) => keys.push(keys[0]!))],
  [
    'an active key that is not there',
    withKeys((document) => Object.assign(document, { activeKeyId: crypto.randomUUID() })),
  ],
  ['an unknown field', withKeys((document) => Object.assign(document, { more: 1 }))],
  [
    'a wrapped key with a line break',
    withKeys(({ keys }) => Object.assign(keys[0]!, { wrappedKey: `${keys[0]!.wrappedKey}\n` })),
  ],
  [
    'a key of the wrong length',
    withKeys(({ keys }) =>
      Object.assign(keys[0]!, { wrappedKey: Buffer.from(storage.encryptString('AAAA')).toString('base64') }),
    ),
  ],
  ['too long', (text) => text + ' '.repeat(1_048_576)],
])('a keyring with %s gives way to its backup and is kept', async (_name, damage) => {
  const opened = await createSealed();
  const good = read('keyring.json');
  const damaged = damage(good);
  writeFileSync(path('keyring.json'), damaged);
  // With no backup yet, the damaged file must stay where it is: the second unlock below still has
  // to find it.
  expect(await openKeyring().unlock()).toEqual({ status: 'locked', reason: 'corrupt-keyring' });
  writeFileSync(path('keyring.json.bak'), good);
  // Takes the name that the fixed time would give, so the damaged file has to move on to the
  // suffix -1 and must not overwrite this one.
  writeFileSync(path('keyring.corrupt-1700.json'), 'earlier');
  const result = await openKeyring().unlock();
  expect(result).toMatchObject({ recoveredFromBackup: true });
  expect(opened(result)).toBe('secret');
  expect(read('keyring.corrupt-1700-1.json')).toBe(damaged);
});

test('without the secret storage, or with a database but no keyring, the store stays locked and untouched', async () => {
  const opened = await createSealed();
  const files = names();
  storage.available = false;
  expect(await openKeyring().unlock()).toEqual({ status: 'locked', reason: 'safe-storage-unavailable' });
  expect(names()).toEqual(files);
  storage.available = true;
  // Another storage cannot unwrap this key. The unlock with the right one below shows that the
  // failed attempt did no harm.
  const ofSomebodyElse = openKeyring({ storage: new MemorySecrets() });
  expect(await ofSomebodyElse.unlock()).toEqual({ status: 'locked', reason: 'safe-storage-failed' });
  expect(opened(await openKeyring().unlock())).toBe('secret');
  rmSync(path('keyring.json'));
  // Even an empty database file counts: without it the answer would be 'missing', and a caller
  // could go on to create a new key.
  writeFileSync(path('notes.sqlite3'), '');
  expect(await openKeyring().unlock()).toEqual({ status: 'locked', reason: 'missing-keyring' });
});

test('leftovers are no store, and keep no new keyring away', async () => {
  await createSealed();
  rmSync(path('keyring.json'));
  writeFileSync(path('keyring.json.tmp'), '');
  writeFileSync(path('letter.txt'), '');
  const folder = new StoreFolder(directory, 'notes.sqlite3');
  // The folder does hold files, but neither a keyring nor a database, so creating must not reject
  // with 'existing-data'.
  expect([folder.hasFiles(), folder.hasStore()]).toEqual([true, false]);
  await openKeyring().create();
});

test('killed at any step of a new wrapping or a recovery, no key is lost', async () => {
  for (const isRecovery of [false, true]) {
    let kills = 0;
    // Each round starts from a new store and dies one step later than the round before. The loop
    // ends with the first round that gets through alive.
    for (let isKilled = true; isKilled; kills++) {
      rmSync(directory, { recursive: true, force: true });
      // A recovery writes because it read the backup, the other case because the storage asks for
      // a new wrapping.
      storage.shouldReEncrypt = !isRecovery;
      const opened = await createSealed();
      if (isRecovery) {
        writeFileSync(path('keyring.json.bak'), read('keyring.json'));
        writeFileSync(path('keyring.json'), 'damaged');
      }
      const disk = new MortalDisk(kills);
      // The result does not matter, since unlock turns the simulated death into a status. What
      // counts is what the next start finds on the disk.
      await openKeyring({ disk }).unlock();
      isKilled = disk.isDead;
      expect(opened(await openKeyring().unlock())).toBe('secret');
    }
    // Guards against a loop that tests nothing. With 6 steps, rounds 0 to 5 are killed and round 6
    // survives, which leaves kills at 7.
    expect(kills).toBeGreaterThan(6);
  }
});

test('a folder that cannot be flushed after the write is no reason to refuse the key', async () => {
  const late: unknown[] = [];
  const disk = new MortalDisk();
  // Replaces the method on this one disk, so only flushing the folder fails and the file itself is
  // written normally.
  disk.flushFolder = () => {
    throw new Error('Input/output error');
  };
  const handle = await openKeyring({ disk, onLateFailure: (error) => late.push(error) }).create();
  expect(late).toHaveLength(1);
  // The same key id shows that the file was complete although the flush failed.
  expect(await openKeyring().unlock()).toMatchObject({ status: 'ready', keyring: { keyId: handle.keyId } });
});

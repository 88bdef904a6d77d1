/*
 * Drives the content channels from end to end: packs are made and signed here, served over HTTP on
 * this machine, fetched by the updater and kept in a cache on disk. `serve` sets what the server
 * answers, and `start` stands for a start of the application; starts within one test share a
 * folder, so a later one finds what an earlier one cached. The table `families` lets one test run
 * for several kinds of pack. The last test goes through the whole bundle instead of a single
 * updater.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { canonicalizeJcs } from '../base/canonicalJson.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { ContentCache, type FetchedPack } from './base/contentCache.ts';
import type { ContentChannel } from './base/contentManifest.ts';
import { ContentUpdater } from './base/contentUpdater.ts';
import { sha256 } from './base/digests.ts';
import { routineChannel } from './checkIns/routineChannel.ts';
import { lineChannel } from './lines/lineChannel.ts';
import { createProactiveBundle } from './proactiveBundle.ts';
import { change, createDelivery, createRoutinePack, createTapPack } from './samplePacks.fixture.ts';
import { tapReplyChannel } from './tapReplies/tapReplyChannel.ts';

const dayMs = 24 * 60 * 60_000;
/**
 * Midnight in Shanghai, which is 16:00 UTC on 28 February. The updater's calendar uses the same
 * zone.
 */
const firstDay = Date.parse('2027-03-01T00:00:00+08:00');
const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const keys = [{ keyId: 'stable-1', publicKeyPem: publicKey.export({ type: 'spki', format: 'pem' }).toString() }];

type Pack = { packId: string };
type Fields = Record<string, unknown>;

/** A pack made on that day, and what its manifest says of it. */
interface Published {
  path: string;
  pack: string;
  manifest: Fields & { latest: Fields };
}

/**
 * Works for days 1 to 9 only, as the zero is written in front.
 */
const dated = (day: number) => {
  const productionDate = `2027-03-0${day}`;
  return { productionDate, generatedAt: `${productionDate}T00:00:00+08:00` };
};
/**
 * Hashes the text as it will be served, so the same pack with other spaces has another hash.
 */
const refOf = (pack: string) => {
  const { packId, productionDate, itemCount } = JSON.parse(pack);
  const objectKey = `packs/${packId}.json`;
  return { packId, objectKey, sha256: sha256(pack), itemCount, productionDate, minClientVersion: '0.5.0' };
};

const families = {
  lines: {
    channel: lineChannel as ContentChannel<Pack>,
    // Lines have a manifest of their own: a path with year and month, the size in bytes, and a
    // window of 14 days. A pack of 3 March expires on 17 March.
    publish(day: number): Published {
      const { generatedAt, productionDate } = dated(day);
      const expiresAt = new Date(Date.parse(generatedAt) + 14 * dayMs).toISOString();
      const facts = { productionDate, generatedAt, validFrom: generatedAt, expiresAt };
      const delivery = createDelivery({ draw: (pack) => change(pack, facts) });
      const { packId, minClientVersion } = delivery;
      const pack = JSON.stringify(delivery);
      const path = `packs/2027/03/${packId}.json`;
      const latest = {
        ...{ packId, path, sha256: sha256(pack), bytes: Buffer.byteLength(pack), publishedAt: generatedAt },
        ...{ validFrom: generatedAt, expiresAt, minClientVersion },
      };
      return { path, pack, manifest: { schemaVersion: 1, channel: 'stable', generatedAt, latest, history: [] } };
    },
  },
  tapReplies: {
    channel: tapReplyChannel as ContentChannel<Pack>,
    publish: (day: number) =>
      keyed(JSON.stringify(createTapPack(40, { draw: (pack) => change(pack, dated(day)) })), 'tap-replies', day),
  },
  checkIns: {
    channel: routineChannel as ContentChannel<Pack>,
    publish: (day: number) =>
      keyed(JSON.stringify(createRoutinePack({ draw: (pack) => change(pack, dated(day)) })), 'routine-reminders', day),
  },
};
type Family = keyof typeof families;
const names = Object.keys(families) as Family[];

/**
 * Builds what the two keyed families publish. The schema version follows from the folder, as
 * `keyedChannel` demands.
 */
function keyed(pack: string, folder: string, day: number): Published {
  const { contentFamily } = JSON.parse(pack);
  const latest = refOf(pack);
  const { generatedAt } = dated(day);
  const said = { schemaVersion: `${folder}-manifest-v1`, contentFamily, channel: 'stable', generatedAt };
  return { path: latest.objectKey, pack, manifest: { ...said, latest, history: [] } };
}

/**
 * Signs the canonical form of the manifest without its signature, so the indentation of the served
 * text does not matter to the signature. The algorithm is `null` because Ed25519 takes no separate
 * digest.
 */
function signed(manifest: Fields): string {
  const value = sign(null, Buffer.from(canonicalizeJcs(manifest)), privateKey).toString('base64');
  return JSON.stringify({ signature: { algorithm: 'Ed25519', keyId: 'stable-1', value }, ...manifest }, null, 1);
}

/**
 * Tests replace `answer` to change how the server behaves. `asked` collects the URLs, which shows
 * whether something was fetched again.
 */
let answer: RequestListener;
let asked: string[] = [];
const server = createServer((request, response) => {
  asked.push(request.url!);
  answer(request, response);
});
// Port 0 lets the system choose a free one, which `fetchHere` looks up.
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
// Connections are cut first, because a stalled answer never ends and `close` would wait for it.
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  asked = [];
});
afterEach(() => {
  vi.restoreAllMocks();
});

/** Serves both files as a good server does. `spoil` changes them on the way. */
function serve({ path, pack, manifest }: Published, spoil: { manifest?: string; pack?: string | Buffer } = {}): void {
  // Signed once for each `serve`, so body and ETag stay the same and a later request can get a
  // 304.
  const body = spoil.manifest ?? signed(manifest);
  answer = (request, response) => {
    const etag = `"${sha256(body)}"`;
    if (request.headers['if-none-match'] === etag) response.writeHead(304).end();
    else if (request.url!.endsWith('/stable/v1/manifest.json')) response.writeHead(200, { etag }).end(body);
    else if (request.url!.endsWith(`/stable/v1/${path}`)) response.end(spoil.pack ?? pack);
    else response.writeHead(404).end();
  };
}

/** The server that the application knows lies on this machine. */
const contentServer = { host: 'content.test', keys };
/**
 * Only the address changes. The options pass through untouched, so the timeout and the handling of
 * redirects are the updater's own.
 */
const fetchHere: typeof fetch = (url, options) => {
  const { port } = server.address() as AddressInfo;
  return fetch(String(url).replace(`https://${contentServer.host}`, `http://127.0.0.1:${port}`), options);
};

/** The application with its cache, started on a day of March. */
function start(name: Family, day: number, { disk, version = '0.5.0' }: { disk?: MortalDisk; version?: string } = {}) {
  const { channel } = families[name];
  // One millisecond past midnight, so a pack valid from that day's midnight is already inside its
  // window.
  const clock = new ManualClock(firstDay + (day - 1) * dayMs + 1);
  const cache = new ContentCache(channel, { userDataDirectory: folder, disk });
  const builtIn = { packId: 'built-in', manifestGeneratedAt: '2027-01-01T00:00:00Z' };
  // The cache is read before the updater exists. Undefined means that the built-in pack stays
  // active.
  let current: FetchedPack<Pack> | undefined = cache.loadLastSafe({ keys, version, now: clock.now() });
  const updater = new ContentUpdater({
    ...{ channel, cache, version },
    server: contentServer,
    calendar: { clock, getTimeZone: () => 'Asia/Shanghai' },
    // Flattens the pack and the facts kept with it into one object, so that `packId` is found at
    // the top as in `builtIn`.
    active: () => (current ? { ...current.pack, ...current } : builtIn),
    activate: (fetched) => {
      current = fetched;
    },
    fetch: fetchHere,
  });
  return { clock, updater, check: () => updater.check(), packId: () => current?.pack.packId };
}

const idOf = ({ manifest }: Published) => manifest.latest.packId;

test.each(names)('%s: a newer pack is fetched once, kept over a restart, and gives way to the next', async (name) => {
  const { publish } = families[name];
  const [one, two] = [publish(1), publish(2)];
  serve(one);
  const first = start(name, 1);
  expect([await first.check(), await first.check(), first.packId()]).toEqual(['activated', 'not-modified', idOf(one)]);
  const next = start(name, 2);
  // The first start made three requests: manifest, pack, manifest. The fourth is the manifest for
  // the second start, which already had the pack from the cache.
  expect([next.packId(), await next.check(), asked.length]).toEqual([idOf(one), 'already-active', 4]);
  serve(two);
  expect([await next.check(), next.packId(), start(name, 2).packId()]).toEqual(['activated', idOf(two), idOf(two)]);
});

/** The same pack with a manifest that contradicts it. */
const stray = ({ manifest, ...published }: Published, latest: Fields): Published => ({
  ...published,
  manifest: { ...manifest, latest: { ...manifest.latest, ...latest } },
});

// Each row says what the server does, gives a part of the expected message and brings the case
// about. `spoil` gets the pack of day 3, which would be an update, and that of day 1, which is
// older than the active one of day 2.
test.each<[string, string, (published: Published, older: Published) => unknown]>([
  ['forges', '签名无效', (good) => serve(good, { manifest: signed(good.manifest).replace('0.5.0', '0.4.0') })],
  [
    'signs with a key of its own',
    '签名密钥',
    (good) => serve(good, { manifest: signed(good.manifest).replace('stable-1', 'stable-2') }),
  ],
  ['cuts', '哈希不一致', (good) => serve(good, { pack: good.pack.slice(0, -1) })],
  ['swells', 'pack 过大', (good) => serve(good, { pack: Buffer.alloc(600 * 1024, ' ') })],
  [
    'swells without saying so',
    'manifest 过大',
    () => {
      // Two writes without a stated length give 65,537 bytes, one more than 64 KiB, so the excess
      // shows only while reading.
      answer = (_, response) => {
        response.write('{');
        response.end(' '.repeat(64 * 1024));
      };
    },
  ],
  [
    'redirects',
    'fetch failed',
    (good) => {
      serve(good);
      // Keeps the good handler for the target of the redirect. Following it would succeed, so the
      // failure shows that it is not followed.
      const direct = answer;
      answer = (request, response) => {
        if (request.url!.startsWith('/elsewhere')) direct(request, response);
        else response.writeHead(302, { location: `/elsewhere${request.url}` }).end();
      };
    },
  ],
  [
    'stalls',
    'timeout',
    () => {
      // Begins a body and never ends it, so only the timeout can finish the check.
      answer = (_, response) => response.write('{');
    },
  ],
  ['is out of order', 'HTTP 500', () => (answer = (_, response) => response.writeHead(500).end())],
  ['offers an older pack', '拒绝回退', (_, older) => serve(older)],
  [
    'says other things of the pack',
    '与 manifest 不一致',
    (good) =>
      serve(
        stray(
          good,
          'bytes' in good.manifest.latest ? { expiresAt: '2027-03-20T00:00:00Z' } : { productionDate: '2027-03-20' },
        ),
      ),
  ],
])('a server that %s changes nothing', async (_, message, spoil) => {
  for (const name of names) {
    const { publish } = families[name];
    const [one, two, three] = [publish(1), publish(2), publish(3)];
    serve(two);
    const pet = start(name, 3);
    await pet.check();
    spoil(three, one);
    // The real function is taken before the spy replaces it, since the spy calls it. A tenth of
    // the time keeps the stalling case short.
    const { timeout } = AbortSignal;
    vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout.call(AbortSignal, ms / 10));
    await expect(pet.check()).rejects.toThrow(message);
    vi.restoreAllMocks();
    // Neither the running application nor a new start may have lost the pack of day 2.
    expect([pet.packId(), start(name, 3).packId()]).toEqual([idOf(two), idOf(two)]);
    // A failed check must leave nothing behind that keeps the next good pack out.
    serve(three);
    expect([await pet.check(), pet.packId()]).toEqual(['activated', idOf(three)]);
  }
});

test.each(names)(
  '%s: whenever the process is killed, the last good pack is there, and the next one still comes',
  async (name) => {
    const { publish } = families[name];
    const [one, two] = [publish(1), publish(2)];
    // `diesAt` grows by one each round, and the loop ends with the first check that outlives its
    // disk.
    for (let diesAt = 0, isDone = false; !isDone; diesAt++) {
      rmSync(join(folder, 'content'), { recursive: true, force: true });
      serve(one);
      await start(name, 2).check();
      serve(two);
      const disk = new MortalDisk(diesAt);
      // A finished check gives a status text, which `Boolean` turns into true. A rejection counts
      // as a death and asks for another round.
      isDone = await start(name, 2, { disk })
        .check()
        .then(Boolean, () => false);
      const next = start(name, 2);
      // After a death either pack is right, but having none is not.
      expect([idOf(one), idOf(two)]).toContain(next.packId());
      await next.check();
      expect(next.packId()).toBe(idOf(two));
    }
  },
);

test.each(names)(
  '%s: a damaged cache is filled again, and a pack that has changed under its name is refused',
  async (name) => {
    const { publish } = families[name];
    const one = publish(1);
    serve(one);
    await start(name, 1).check();
    const cache = join(folder, 'content', families[name].channel.folder, 'cache');
    const packPath = join(cache, 'packs', `${idOf(one)}.json`);
    // The pack is damaged first, then the manifest. The check in the first round fills the cache
    // again, so the second starts from a whole one.
    for (const path of [packPath, join(cache, 'manifests', readdirSync(join(cache, 'manifests'))[0]!)]) {
      writeFileSync(path, '{"half":');
      const pet = start(name, 1);
      // The damaged cache gives no pack, the check fetches it again, and a further start finds it.
      expect([pet.packId(), await pet.check(), start(name, 1).packId()]).toEqual([undefined, 'activated', idOf(one)]);
    }

    // The same words, written with other spaces.
    const other = JSON.stringify(JSON.parse(one.pack), null, 1);
    // The id fits the content and the signed manifest has the right hash and size, so only the
    // file already cached under this id shows that the bytes differ.
    serve({
      ...stray(one, {
        sha256: sha256(other),
        ...('bytes' in one.manifest.latest && { bytes: Buffer.byteLength(other) }),
      }),
      pack: other,
    });
    // Leaves the file in the packs folder, so the pack fetched next meets one with the same id and
    // other bytes.
    rmSync(join(cache, 'active.json'));
    await expect(start(name, 1).check()).rejects.toThrow('不可变缓存冲突');
  },
);

test('a pack waits for its day and for an application that is new enough', async () => {
  const { publish } = families.lines;
  serve(publish(3));
  const early = start('lines', 2);
  // The second answer is not `not-modified`: a waiting pack must be looked at again although the
  // manifest is the same, as only the date has to change.
  expect([await early.check(), await early.check()]).toEqual(['out-of-window', 'out-of-window']);
  early.clock.advance(dayMs);
  expect(await early.check()).toBe('activated');
  // A cached pack must meet the conditions at a start too: day 2 is too early for it, and 0.4.9 is
  // below the 0.5.0 that it asks for.
  expect([start('lines', 2).packId(), start('lines', 3, { version: '0.4.9' }).packId()]).toEqual([
    undefined,
    undefined,
  ]);
  // The pack expired on 17 March and still loads from the cache on the 30th.
  expect(start('lines', 30).packId()).toBe(idOf(publish(3)));
  // Here the second check may say `not-modified`, because the version stays the same while the
  // application runs.
  const old = start('lines', 3, { version: '0.4.10' });
  expect([await old.check(), await old.check()]).toEqual(['incompatible', 'not-modified']);
});

test('what was fetched is what the pet says, also at its next start without the server', async () => {
  const clock = new ManualClock(firstDay + 1);
  const troubles: string[] = [];
  // Each call is a new start on the same folder and clock, so the second bundle finds what the
  // first one cached.
  const begin = () =>
    createProactiveBundle({
      ...{ clock, contentServer, fetch: fetchHere, userDataDirectory: folder, locale: 'en', version: '0.5.0' },
      contentRoot: join(import.meta.dirname, '../../../resources/content'),
      getTimeZone: () => 'Asia/Shanghai',
      getLanguage: () => 'en',
      isOccupied: () => true,
      pet: { getPetWindow: () => null, currentPetWindowState: () => ({ edge: 'free' }), showPetInactive() {} },
      checkInSwitch: { isProactivePromptsEnabled: () => true, storeProactivePromptsEnabled() {} },
      powerEvents: { on: () => () => {} },
      push() {},
      log: { logInfo() {}, logError: (event) => troubles.push(event) },
    });
  const fetched = { text: expect.stringMatching(/^Tap number/) };
  // The server gives this one manifest to all three families. The other two refuse it, which makes
  // the two failures expected below.
  serve(families.tapReplies.publish(1));
  const pet = begin();
  expect(await pet.nextTapReply('en')).not.toMatchObject(fetched);
  // Moves the clock so that the updates begin. The requests themselves take real time, hence the
  // wait.
  clock.advance(60_000);
  await vi.waitFor(async () => expect(await pet.nextTapReply('en')).toMatchObject(fetched), 20_000);
  await expect
    .poll(() => troubles.toSorted())
    .toEqual(['proactiveContent.updateFailed', 'routineReminders.updateFailed']);
  pet.shutdown();
  clock.advance(24 * 60 * 60_000);
  // Three manifests and one pack make four. The day that passed after `shutdown` added no request.
  expect(asked).toHaveLength(4);
  expect(await begin().nextTapReply('en')).toMatchObject(fetched);
});

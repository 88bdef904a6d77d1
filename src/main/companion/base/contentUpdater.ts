/*
 * Asks a server for the manifest of one content family and downloads the pack it names when that
 * pack is new, fits this application and is within its period. Each check runs from the signed
 * manifest through the comparisons with the active pack to the cache, and only then hands the pack
 * to its user. `schedule` repeats this on a clock and passes errors on. The etag carries over from
 * one check to the next, so an unchanged manifest costs only a short answer.
 */
import type { Clock } from '../../../shared/clock.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import type { ContentServer } from '../../base/releaseSettings.ts';
import type { ContentCache, FetchedPack } from './contentCache.ts';
import { type ContentChannel, verifyManifest } from './contentManifest.ts';
import { isClientVersionAtLeast, readBodyWithLimit, requestContent } from './contentServer.ts';
import { type Calendar, dateOf } from './contentState.ts';
import { sha256 } from './digests.ts';

const minuteMs = 60_000;
const maxManifestBytes = 64 * 1024;
/**
 * Tolerates clocks that differ a little: a manifest stamped four minutes ahead passes, one six
 * minutes ahead does not.
 */
const clockToleranceMs = 5 * minuteMs;
const firstCheckMs = minuteMs;
const lookMs = 30 * minuteMs;
const checkIntervalMs = 6 * 60 * minuteMs;

type CheckResult = 'not-modified' | 'incompatible' | 'out-of-window' | 'already-active' | 'activated';

interface ActivePack {
  packId: string;
  manifestGeneratedAt: string;
}

export interface ContentUpdaterGiven<Pack extends { packId: string }> {
  channel: ContentChannel<Pack>;
  server: ContentServer;
  /** Of this application. */
  version: string;
  cache: ContentCache<Pack>;
  calendar: Calendar & { clock: Clock };
  /** The pack that is used at the moment. */
  active(): ActivePack;
  activate(fetched: FetchedPack<Pack>): void;
  fetch?: typeof globalThis.fetch;
}

/** Fetches newer packs of one family. After an error the active pack stays. */
export class ContentUpdater<Pack extends { packId: string }> {
  readonly #given: ContentUpdaterGiven<Pack>;
  readonly #manifestUrl: URL;
  readonly #fetch: typeof globalThis.fetch;
  /** Of the last manifest that was dealt with. */
  #etag: string | null = null;

  constructor(given: ContentUpdaterGiven<Pack>) {
    const { server, channel, fetch } = given;
    this.#given = given;
    this.#manifestUrl = new URL(`https://${server.host}/assets/content/${channel.folder}/stable/v1/manifest.json`);
    // Looks up the global function at each call, so one that is replaced later is used too.
    this.#fetch = fetch ?? ((...request) => globalThis.fetch(...request));
  }

  async check(): Promise<CheckResult> {
    // `active` and `activate` are called without their object, so implementations must not rely on
    // `this`.
    const { channel, server, version, cache, calendar, active, activate } = this.#given;
    const { name } = channel;
    const response = await requestContent(this.#manifestUrl, this.#fetch, this.#etag);
    // Must come before `#readBody`, which treats 304 as an error because it is not `ok`.
    if (response.status === 304) return 'not-modified';
    const manifestBytes = await this.#readBody(response, `${name} manifest`, maxManifestBytes);
    const manifest = verifyManifest(JSON.parse(manifestBytes.toString()), channel, server.keys);
    const { latest } = manifest;
    // Remembers the manifest as dealt with, so the next check can end in a 304. Errors and
    // `out-of-window` bypass this: a period can begin without any change to the manifest, so it
    // has to be fetched in full again.
    const done = (result: CheckResult) => {
      this.#etag = response.headers.get('etag');
      return result;
    };

    const now = calendar.clock.now();
    const generatedAt = Date.parse(manifest.generatedAt);
    if (channel.refusesFuture && generatedAt > now + clockToleranceMs) {
      throw new Error(`${name} manifest 时间来自未来，拒绝激活`);
    }
    // Keeps an older manifest, though correctly signed, from bringing back an earlier pack. An
    // equal time passes, as the manifest may be the current one.
    if (generatedAt < Date.parse(active().manifestGeneratedAt)) throw new Error(channel.outdated);
    if (!isClientVersionAtLeast(version, latest.minClientVersion)) return done('incompatible');
    const { validFrom, expiresAt } = latest;
    // The start belongs to the period, the end does not: at exactly `expiresAt` the pack is
    // refused.
    if (validFrom && now < Date.parse(validFrom)) return 'out-of-window';
    if (expiresAt && now >= Date.parse(expiresAt)) return 'out-of-window';
    if (latest.packId === active().packId) {
      // Stores the newer manifest with the pack already on disk, which moves the time that later
      // manifests are compared with. Undefined leaves the pack in use untouched.
      const known = cache.activateExisting(manifestBytes, manifest);
      if (known) activate(known);
      return done('already-active');
    }

    // Derived from the pack's id alone, so that no manifest can lead elsewhere.
    const packUrl = new URL(channel.pathOf(latest.packId), this.#manifestUrl);
    const answer = await requestContent(packUrl, this.#fetch);
    const packBytes = await this.#readBody(answer, `${name} pack`, channel.maxPackBytes);
    // Checked before the cache is written, so a damaged download leaves no trace there.
    if (sha256(packBytes) !== latest.sha256) throw new Error(`${name}远端包哈希不一致`);
    // The cache goes first: if storing throws, the pack in use and the etag stay as they were.
    activate(cache.activate(packBytes, manifestBytes, manifest));
    return done('activated');
  }

  /** Checks from time to time, never twice at once. */
  schedule(onError: (error: unknown) => void): Off {
    const { calendar, channel } = this.#given;
    const { clock } = calendar;
    let last: { at: number; date: string } | undefined;
    let isChecking = false;
    const check = () => {
      const at = clock.now();
      const date = dateOf(at, calendar);
      // The distance counts in both directions. After a check at 10:01 a look at 16:00 is too
      // early and one at 16:30 is due; if the clock is set back to 03:00, the seven hours also
      // make it due instead of delaying it until the afternoon.
      const isDue = !last || Math.abs(at - last.at) >= checkIntervalMs || (channel.isDaily && date !== last.date);
      // A look during a running check is dropped, not queued, and leaves `last` alone.
      if (isChecking || !isDue) return;
      // Set before the result is known, so a failed check also waits for the interval or a new
      // day.
      last = { at, date };
      isChecking = true;
      this.check()
        .catch(onError)
        .finally(() => {
          isChecking = false;
        });
    };
    return together(clock.after(firstCheckMs, check), clock.every(lookMs, check));
  }

  async #readBody(response: Response, label: string, maxBytes: number): Promise<Buffer> {
    if (response.ok) return readBodyWithLimit(response, maxBytes, label);
    // Releases the connection, since the body of an error answer is not read.
    await response.body?.cancel();
    throw new Error(`${label} HTTP ${response.status}`);
  }
}

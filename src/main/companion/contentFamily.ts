import { join } from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import type { ContentServer } from '../base/releaseSettings.ts';
import { ContentCache, type FetchedPack } from './base/contentCache.ts';
import type { ContentChannel } from './base/contentManifest.ts';
import type { Calendar, ContentStateGiven } from './base/contentState.ts';
import { ContentUpdater } from './base/contentUpdater.ts';

export interface ContentFamilyGiven extends ContentStateGiven, Calendar {
  clock: Clock;
  /** Folder of the packs that came with the application or the plugin. Null until there is one. */
  contentRoot: string | null;
  /** Of this application. */
  version: string;
  contentServer: ContentServer;
  fetch?: typeof globalThis.fetch;
}

interface Family<BuiltIn, Fetched extends { packId: string }, Service> {
  /** Prefix of its log events. */
  area: string;
  channel: ContentChannel<Fetched>;
  load(packPath: string, provenancePath: string): { pack: BuiltIn; sha256: string };
  /** Log details of the built-in pack. */
  describe(sha256: string, itemCount: number): Record<string, unknown>;
  serve(pack: BuiltIn): Service;
  activate(service: Service, fetched: FetchedPack<Fetched>): void;
  active(service: Service): { packId: string; manifestGeneratedAt: string };
}

/**
 * Opens one family of content (lines, tap replies or check-ins) with its newest pack. An error disables only this
 * family.
 */
export function openContentFamily<BuiltIn extends { itemCount: number }, Fetched extends { packId: string }, Service>(
  given: ContentFamilyGiven,
  family: Family<BuiltIn, Fetched, Service>,
): { service?: Service; stop: Off } {
  const { contentRoot, version, contentServer: server, clock, log, fetch } = given;
  const { area, channel, load, describe, serve, activate, active } = family;
  if (contentRoot === null) return { stop: () => {} };
  const file = (name: string) => join(contentRoot, channel.folder, name);
  try {
    const { pack, sha256 } = load(file('fallback-v1.json'), file('fallback-v1.provenance.json'));
    const service = serve(pack);
    const remoteEnabled = Boolean(server.host && server.keys.length);
    let source = 'builtin';
    let stop: Off = () => {};
    if (remoteEnabled) {
      const cache = new ContentCache(channel, given);
      const fetched = cache.loadLastSafe({ keys: server.keys, version, now: clock.now() });
      if (fetched) {
        activate(service, fetched);
        source = 'remote-cache';
      }
      const updater = new ContentUpdater({
        ...{ channel, server, version, cache, fetch, calendar: given },
        active: () => active(service),
        activate: (newer) => activate(service, newer),
      });
      stop = updater.schedule((error) => log.logError(`${area}.updateFailed`, error));
    }
    const { packId } = active(service);
    log.logInfo(`${area}.loaded`, { packId, ...describe(sha256, pack.itemCount), source, remoteEnabled });
    return { service, stop };
  } catch (error) {
    log.logError(`${area}.disabledInvalidFallback`, error);
    return { stop: () => {} };
  }
}

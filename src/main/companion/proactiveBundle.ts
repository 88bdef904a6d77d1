import { join } from 'node:path';
import { together } from '../base/together.ts';
import type { Port } from '../ports/table.ts';
import { RoutineContentService } from './checkIns/routineContentService.ts';
import { loadRoutineFallbackPack } from './checkIns/routinePack.ts';
import { openRoutineState } from './checkIns/routineState.ts';
import { loadProactiveFallbackPack } from './lines/linePack.ts';
import { openProactiveContentState } from './lines/lineState.ts';
import { marketsForLocale, ProactiveContentService } from './lines/proactiveContentService.ts';
import { ProactiveScheduler, type ProactiveSurroundings } from './proactiveScheduler.ts';
import { loadTapReplyFallbackPack } from './tapReplies/tapReplyPack.ts';
import { TapReplyService } from './tapReplies/tapReplyService.ts';
import { openTapReplyState } from './tapReplies/tapReplyState.ts';

export interface ProactiveBundleNeeds extends ProactiveSurroundings {
  /** The packs that came with the application. */
  contentRoot: string;
  userDataDirectory: string;
  locale: string;
}

export type ProactiveCompanionBundle = Omit<Port<'proactiveCompanion'>, 'setUiBusy'> & { shutdown(): void };

/** Opens all that the pet can say by itself. A family that fails costs the others nothing. */
export function createProactiveBundle(given: ProactiveBundleNeeds): ProactiveCompanionBundle {
  const { contentRoot, log } = given;
  const calendar = given;
  const open = <Pack extends { packId: string }, Service>(
    family: {
      folder: string;
      area: string;
      load: (pack: string, provenance: string) => { pack: Pack; sha256: string };
    },
    serve: (pack: Pack) => Service,
  ): Service | undefined => {
    const { folder, area, load } = family;
    const file = (name: string) => join(contentRoot, folder, name);
    try {
      const { pack, sha256 } = load(file('fallback-v1.json'), file('fallback-v1.provenance.json'));
      const service = serve(pack);
      log.logInfo(`${area}.loaded`, { packId: pack.packId, sha256 });
      return service;
    } catch (error) {
      log.logError(`${area}.disabledInvalidFallback`, error);
      return undefined;
    }
  };
  const lines = open(
    { folder: 'quotes', area: 'proactiveContent', load: loadProactiveFallbackPack },
    (pack) =>
      new ProactiveContentService({
        pack,
        state: openProactiveContentState(given),
        calendar,
        markets: marketsForLocale(given.locale),
      }),
  );
  const tapReplies = open(
    { folder: 'tap-replies', area: 'tapReplies', load: loadTapReplyFallbackPack },
    (pack) => new TapReplyService({ pack, state: openTapReplyState(given) }),
  );
  const checkIns = open(
    { folder: 'routine-reminders', area: 'routineReminders', load: loadRoutineFallbackPack },
    (pack) => new RoutineContentService({ pack, state: openRoutineState(given), calendar }),
  );
  const scheduler = new ProactiveScheduler(given, { lines, checkIns });
  const nextTapReply: Port<'proactiveCompanion'>['nextTapReply'] = (language) => tapReplies?.next(language) ?? null;
  return together({ nextTapReply, shutdown: scheduler.start() }, scheduler);
}

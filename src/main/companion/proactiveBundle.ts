/*
 * Opens three families of content, for lines, tap replies and check-ins, and joins them with the
 * scheduler into one object. Each family is described by how to load its built-in pack, make a
 * service from it and activate a newer pack on that service. The scheduler draws on lines and
 * check-ins of its own accord, while tap replies are given only when asked for. One `shutdown`
 * ends them all.
 */
import { together } from '../../shared/emitter.ts';
import { asOne } from '../base/asOne.ts';
import type { Port } from '../ports/table.ts';
import { routineChannel } from './checkIns/routineChannel.ts';
import { RoutineContentService } from './checkIns/routineContentService.ts';
import { loadRoutineFallbackPack } from './checkIns/routinePack.ts';
import { openRoutineState } from './checkIns/routineState.ts';
import { type ContentFamilyGiven, openContentFamily } from './contentFamily.ts';
import { lineChannel } from './lines/lineChannel.ts';
import { loadProactiveFallbackPack } from './lines/linePack.ts';
import { openProactiveContentState } from './lines/lineState.ts';
import { marketsForLocale, ProactiveContentService } from './lines/proactiveContentService.ts';
import { ProactiveScheduler, type ProactiveSchedulerGiven } from './proactiveScheduler.ts';
import { tapReplyChannel } from './tapReplies/tapReplyChannel.ts';
import { loadTapReplyFallbackPack } from './tapReplies/tapReplyPack.ts';
import { TapReplyService } from './tapReplies/tapReplyService.ts';
import { openTapReplyState } from './tapReplies/tapReplyState.ts';

/**
 * `setUiBusy` is left out because `ProactiveCompanionAdapter` answers it itself, even while no
 * bundle exists.
 */
export type ProactiveCompanionBundle = Omit<Port<'proactiveCompanion'>, 'setUiBusy'> & { shutdown(): void };

/** Loads all that the pet says of its own accord and starts the scheduler. */
export function createProactiveBundle(
  given: ProactiveSchedulerGiven & ContentFamilyGiven & { locale: string },
): ProactiveCompanionBundle {
  const lines = openContentFamily(given, {
    area: 'proactiveContent',
    channel: lineChannel,
    load: loadProactiveFallbackPack,
    // The three families name the hash and the count differently, here and in the two `describe`
    // functions below; keep each pair of names as it is.
    describe: (fallbackSha256, fallbackItemCount) => ({ fallbackSha256, fallbackItemCount }),
    serve: (pack) =>
      new ProactiveContentService({
        pack,
        state: openProactiveContentState(given),
        calendar: given,
        markets: marketsForLocale(given.locale),
      }),
    // From here on the lines chosen carry 'remote-cache' as their source instead of 'builtin'.
    activate: (service, { pack, manifestGeneratedAt }) => service.activate(pack, 'remote-cache', manifestGeneratedAt),
    active: (service) => service.activePackInfo(),
  });
  const tapReplies = openContentFamily(given, {
    area: 'tapReplies',
    channel: tapReplyChannel,
    load: loadTapReplyFallbackPack,
    describe: (sha256, itemCount) => ({ sha256, itemCount }),
    serve: (pack) => new TapReplyService({ pack, state: openTapReplyState(given) }),
    activate: (service, { pack }) => service.activate(pack),
    // This service calls the date `generatedAt`; it is renamed to give the same shape as the other
    // two families.
    active(service) {
      const { packId, generatedAt } = service.activePackInfo();
      return { packId, manifestGeneratedAt: generatedAt };
    },
  });
  const checkIns = openContentFamily(given, {
    area: 'routineReminders',
    channel: routineChannel,
    load: loadRoutineFallbackPack,
    describe: (sha256, fallbackItemCount) => ({ sha256, fallbackItemCount }),
    serve: (pack) => new RoutineContentService({ pack, state: openRoutineState(given), calendar: given }),
    activate: (service, { pack, manifestGeneratedAt }) => service.activate(pack, 'remote-cache', manifestGeneratedAt),
    active: (service) => service.activePackInfo(),
  });
  const scheduler = new ProactiveScheduler(given, { lines: lines.service, checkIns: checkIns.service });
  // Null stands both for a family without a service and for a service that has no reply.
  const nextTapReply: Port<'proactiveCompanion'>['nextTapReply'] = (language) =>
    tapReplies.service?.next(language) ?? null;
  // `scheduler.start()` runs right here, once the families are open; what it returns is the first
  // of the functions that `shutdown` joins.
  const shutdown = together(scheduler.start(), lines.stop, tapReplies.stop, checkIns.stop);
  return asOne({ nextTapReply, shutdown }, scheduler);
}

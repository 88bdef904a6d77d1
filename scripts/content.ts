/**
 * `npm run content -- TIME COMMIT` gives the built-in packs their ids, digests and records of origin, after a text in
 * `resources/content` or `src/shared/i18n/proactive.ts` was written anew. TIME is when the texts were approved, such as
 * 2027-01-01T10:00:00Z, COMMIT the one that holds the messages of the check-ins. The same two write the same bytes.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256 } from '../src/main/companion/base/digests.ts';
import { computeRoutineItemId } from '../src/main/companion/checkIns/routinePack.ts';
import { computeFallbackPackId, computeProactiveContentId } from '../src/main/companion/lines/linePack.ts';
import { computeTapReplyId, computeTapReplyPackId } from '../src/main/companion/tapReplies/tapReplyPack.ts';
import { routineSceneFor } from '../src/shared/i18n/proactive.ts';
import { type ProactiveMoment, proactiveMoments, type RoutineReminderType } from '../src/shared/proactive.ts';
import type { Language } from '../src/shared/values.ts';

const root = join(import.meta.dirname, '..');
const pathOf = (family: string, file = 'fallback-v1') => join(root, 'resources/content', family, `${file}.json`);
const read = (family: string) => JSON.parse(readFileSync(pathOf(family), 'utf8'));

/** What each moment's messages remind of, in their order. */
const reminderTypes: Readonly<Record<ProactiveMoment, readonly RoutineReminderType[]>> = {
  morning: ['meal', 'hydration', 'movement'],
  focus: ['vision_break', 'movement', 'short_rest'],
  noon: ['meal', 'hydration', 'short_rest'],
  afternoon: ['movement', 'hydration', 'vision_break'],
  tea: ['hydration', 'movement', 'wrap_up'],
  evening: ['wrap_up', 'meal', 'movement'],
  relax: ['movement', 'vision_break', 'short_rest'],
  night: ['wrap_up', 'vision_break', 'sleep'],
};

/** The packs with the record of their origin, by their folder. */
export function createPacks(generatedAt: string, commit: string) {
  const productionDate = generatedAt.slice(0, 10);
  const sourceBatchId = `${productionDate}-01`;
  const format = (content: object) => `${JSON.stringify(content, null, 2)}\n`;

  const lines = read('quotes').items.map((line: Parameters<typeof computeProactiveContentId>[0]) => ({
    ...line,
    id: computeProactiveContentId(line),
  }));
  const packId = computeFallbackPackId({ sourceBatchId, items: lines });
  const quotes = {
    schemaVersion: 1,
    packType: 'fallback',
    packId,
    sourceBatchId,
    generatedAt,
    itemCount: 48,
    items: lines,
  };

  const replies = read('tap-replies');
  const tapReplies = {
    ...replies,
    productionDate,
    generatedAt,
    items: replies.items.map((reply: Parameters<typeof computeTapReplyId>[0]) => ({
      ...reply,
      id: computeTapReplyId(reply),
    })),
  };
  tapReplies.packId = computeTapReplyPackId(tapReplies);

  const module = 'src/shared/i18n/proactive';
  const source = {
    repository: 'vantrel-pal-desktop',
    commit,
    path: module,
    sha256: sha256(readFileSync(join(root, `${module}.ts`))),
  };
  const checkIns = proactiveMoments.flatMap((moment) =>
    reminderTypes[moment].map((reminderType, index) => {
      const say = (language: Language) => routineSceneFor(moment, language).messages[index]!;
      const text = { 'zh-CN': say('zh'), en: say('en') };
      const item = { text, moments: [moment], reminderType };
      return { id: computeRoutineItemId(item), ...item };
    }),
  );
  const routineOrigin = {
    schemaVersion: 1,
    contentFamily: 'routine_reminder',
    fallbackId: 'legacy-fallback-v1',
    generatedAt,
    source,
  };

  const packs = {
    quotes: { pack: format(quotes), origin: { schemaVersion: 1, sourceBatchId, packId, approvedAt: generatedAt } },
    'tap-replies': {
      pack: format(tapReplies),
      origin: {
        schemaVersion: 1,
        contentFamily: 'tap_reply',
        sourceBatchId,
        packId: tapReplies.packId,
        productionDate,
        generatedAt,
      },
    },
    'routine-reminders': { pack: format({ ...routineOrigin, itemCount: 24, items: checkIns }), origin: routineOrigin },
  };
  return Object.entries(packs).map(([family, { pack, origin }]) => ({
    family,
    pack,
    provenance: format({ ...origin, sha256: sha256(pack) }),
  }));
}

if (import.meta.main) {
  const [time, commit] = process.argv.slice(2);
  if (!time || !commit) throw new Error('npm run content -- TIME COMMIT');
  for (const { family, pack, provenance } of createPacks(time, commit)) {
    writeFileSync(pathOf(family), pack);
    writeFileSync(pathOf(family, 'fallback-v1.provenance'), provenance);
  }
}

/**
 * `npm run content -- TIME COMMIT` updates the ids, digests and records of origin of the built-in packs, after a text
 * in `resources/content` or `src/shared/i18n/proactive.ts` has changed. TIME is when the texts were approved, such as
 * 2027-01-01T10:00:00Z, COMMIT the one with the messages of the check-ins. The same two give the same bytes.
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
const identify = <Item extends object>(items: Item[], computeId: (item: Item) => string) =>
  items.map((item) => ({ ...item, id: computeId(item) }));

/** What the messages of each moment remind of, in the order of `routineSceneFor`. */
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

/** Returns each pack and its record of origin, as file contents. */
export function createPacks(generatedAt: string, commit: string) {
  const format = (content: object) => `${JSON.stringify(content, null, 2)}\n`;
  const createFamily = (family: string, origin: object, pack: object) => {
    const text = format(pack);
    return { family, pack: text, provenance: format({ ...origin, sha256: sha256(text) }) };
  };
  const productionDate = generatedAt.slice(0, 10);
  const sourceBatchId = `${productionDate}-01`;

  const lines = identify(read('quotes').items, computeProactiveContentId);
  const linesId = computeFallbackPackId({ sourceBatchId, items: lines });
  const linesFacts = { schemaVersion: 1, packType: 'fallback', packId: linesId, sourceBatchId, generatedAt };

  const stored = read('tap-replies');
  const tapReplies = { ...stored, productionDate, generatedAt, items: identify(stored.items, computeTapReplyId) };
  tapReplies.packId = computeTapReplyPackId(tapReplies);
  const { packId: repliesId, contentFamily } = tapReplies;

  const path = 'src/shared/i18n/proactive';
  const source = {
    repository: 'vantrel-pal-desktop',
    commit,
    path,
    sha256: sha256(readFileSync(join(root, `${path}.ts`))),
  };
  const checkInsOrigin = {
    schemaVersion: 1,
    contentFamily: 'routine_reminder',
    fallbackId: 'legacy-fallback-v1',
    generatedAt,
    source,
  };

  return [
    createFamily(
      'quotes',
      { schemaVersion: 1, sourceBatchId, packId: linesId, approvedAt: generatedAt },
      { ...linesFacts, itemCount: lines.length, items: lines },
    ),
    createFamily(
      'tap-replies',
      { schemaVersion: 1, contentFamily, sourceBatchId, packId: repliesId, productionDate, generatedAt },
      tapReplies,
    ),
    createFamily('routine-reminders', checkInsOrigin, { ...checkInsOrigin, itemCount: 24, items: createCheckIns() }),
  ];
}

const createCheckIns = () =>
  proactiveMoments.flatMap((moment) =>
    reminderTypes[moment].map((reminderType, index) => {
      const say = (language: Language) => routineSceneFor(moment, language).messages[index]!;
      const item = { id: '', text: { 'zh-CN': say('zh'), en: say('en') }, moments: [moment], reminderType };
      return { ...item, id: computeRoutineItemId(item) };
    }),
  );

if (import.meta.main) {
  const [time, commit] = process.argv.slice(2);
  if (!time || !commit) throw new Error('npm run content -- TIME COMMIT');
  for (const { family, pack, provenance } of createPacks(time, commit)) {
    writeFileSync(pathOf(family), pack);
    writeFileSync(pathOf(family, 'fallback-v1.provenance'), provenance);
  }
}

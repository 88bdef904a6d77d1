/*
 * Checks what the three validators and the loader of built-in tap replies accept and refuse. Each
 * sample starts out valid and gets one fault, given as a function that changes it in place. A
 * `draw` fault runs into the rules on content, a `forge` fault into the check of an id, which
 * shows that the ids no longer fit what was changed. The expected messages are parts of the real
 * ones, so a fault must fail for its own reason and not just somehow.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { sha256 } from './base/digests.ts';
import { type RoutinePack, validateRoutinePack } from './checkIns/routinePack.ts';
import { type ProactiveDeliveryPack, validateProactiveDeliveryPack } from './lines/deliveryPack.ts';
import {
  change,
  createDelivery,
  createRoutinePack,
  createTapPack,
  type Fault,
  generatedAt,
  productionDate,
} from './samplePacks.fixture.ts';
import { loadTapReplyFallbackPack, type TapReplyPack, validateTapReplyPack } from './tapReplies/tapReplyPack.ts';

/**
 * `phases` stays 'day_of' whatever `phase` is given, so 'lead_in' makes a window whose phase the
 * occasion does not list.
 */
const holiday = (validFrom: string, expiresAt: string, phase: 'day_of' | 'lead_in' = 'day_of') => ({
  holidayId: 'spring_day',
  phases: ['day_of' as const],
  windows: [{ phase, market: 'GLOBAL', validFrom, expiresAt }],
});

describe('A fetched pack of lines', () => {
  test('is held in the shape of the built-in one', () => {
    const occasion = holiday('2027-03-03T00:00:00Z', '2027-03-04T00:00:00Z');
    // One quote gets an occasion so that the comparison below also covers this nested part. The
    // round trip through JSON gives the validator plain parsed data, as a fetched file would.
    const delivery = createDelivery({ draw: ({ quotes }) => change(quotes[7]!, { occasion }) });
    const { pack } = validateProactiveDeliveryPack(JSON.parse(JSON.stringify(delivery)));
    expect(pack).toMatchObject({ packType: 'rolling', itemCount: 130, packId: delivery.packId });
    // The lines arrive as `quotes` and are held as `items`, in the same order and with nothing
    // lost.
    expect(pack.items[7]).toEqual(delivery.quotes[7]);
    expect(pack).not.toHaveProperty('quotes');
  });

  // Replaces only the languages given in the first quote; the other texts stay valid, so the
  // message can only come from this one.
  const say = (text: Partial<ProactiveDeliveryPack['quotes'][0]['text']>) => (pack: ProactiveDeliveryPack) =>
    change(pack.quotes[0]!.text, text);
  // Puts the same holiday on the first quotes. Of 130 lines, 11 leave 119 for every day, one fewer
  // than the 120 needed; 7 leave 123, which is enough, but break the limit of 6 for one day. One
  // quote is enough to test the window itself.
  const celebrate =
    (first: number, ...given: Parameters<typeof holiday>) =>
    (pack: ProactiveDeliveryPack) =>
      pack.quotes.slice(0, first).map((quote) => change(quote, { occasion: holiday(...given) }));

  test.each<[string, Fault<ProactiveDeliveryPack>, string]>([
    ['a changed character', { forge: say({ en: 'Here is the big thing number 0' }) }, '内容 ID 校验失败'],
    ['changed facts', { forge: (pack) => change(pack, { minClientVersion: '0.0.1' }) }, 'packId 校验失败'],
    ['a text said in capitals', { draw: say({ en: 'HERE is the small-thing, number 1!' }) }, '重复 ID 或正文'],
    ['a text too short without its spaces', { draw: say({ 'zh-CN': '一二三四五六七 ' }) }, 'zh-CN'],
    ['emoji that take too much room', { draw: say({ 'zh-CN': '🌱'.repeat(25) }) }, '正文长度不符合合同'],
    ['a link', { draw: say({ en: 'Have a look at WWW.example.com today' }) }, '无链接的单行纯文本'],
    ['markup', { draw: say({ en: 'Have a look at <b>this</b> today' }) }, '无链接的单行纯文本'],
    ['a nudge', { draw: ({ quotes }) => change(quotes[0]!, { kind: 'nudge' }) }, '不允许 nudge'],
    ['a moment named twice', { draw: ({ quotes }) => quotes[0]!.moments.push('morning') }, '重复时段'],
    ['too few everyday lines', { draw: celebrate(11, '2027-03-03T00:00:00Z', '2027-03-04T00:00:00Z') }, '至少 120 条'],
    ['too much of one day', { draw: celebrate(7, '2027-03-03T00:00:00Z', '2027-03-04T00:00:00Z') }, '不得超过 6 条'],
    [
      'a day that ends before it begins',
      { draw: celebrate(1, '2027-03-04T00:00:00Z', '2027-03-03T00:00:00Z') },
      '窗口无效',
    ],
    [
      'a day of another phase',
      { draw: celebrate(1, '2027-03-03T00:00:00Z', '2027-03-04T00:00:00Z', 'lead_in') },
      '窗口无效',
    ],
    [
      'a day after its time',
      { draw: celebrate(1, '2027-03-14T00:00:00Z', '2027-03-15T00:00:00Z') },
      '越过投放包有效期',
    ],
    ['a longer life', { draw: (pack) => change(pack, { expiresAt: '2027-03-15T16:00:00Z' }) }, '必须为 14 天'],
    [
      'the same start written in UTC',
      { draw: (pack) => change(pack, { validFrom: '2027-02-28T16:00:00Z' }) },
      'validFrom 不一致',
    ],
    [
      'too few lines for a moment',
      { draw: ({ quotes }) => quotes.slice(0, 50).map((quote) => change(quote, { moments: ['night'] })) },
      '每个时段',
    ],
    [
      'too few lines of a category',
      { draw: ({ quotes }) => quotes.slice(0, 50).map((quote) => change(quote, { primaryCategory: 'rest' })) },
      '每个分类',
    ],
  ])('is refused with %s', (_, fault, message) => {
    // The sample is built inside the callback, and `toThrow` with a string looks for that part of
    // the message.
    expect(() => validateProactiveDeliveryPack(createDelivery(fault))).toThrow(message);
  });
});

test('A fetched pack of check-ins serves every moment, is whole and unchanged', () => {
  const pack = createRoutinePack();
  expect(validateRoutinePack(pack)).toEqual(pack);
  // The first three faults break a rule on content or count, the last two leave an id that no
  // longer matches. A sample is built anew for each, so faults do not add up.
  const faults: [Fault<RoutinePack>, string][] = [
    [{ draw: ({ items }) => change(items[0]!, { moments: ['focus'] }) }, '时段或类型覆盖不足'],
    [{ draw: ({ items }) => change(items[0]!, { moments: ['morning', 'morning'] }) }, '重复 ID、正文或时段'],
    [{ draw: (pack) => change(pack, { itemCount: 65 }) }, 'itemCount 不一致'],
    [{ forge: ({ items }) => change(items[0]!, { reminderType: 'sleep' }) }, 'ID 校验失败'],
    [{ forge: (pack) => change(pack, { generatedAt: '2028-03-01T00:00:00Z' }) }, 'packId 校验失败'],
  ];
  for (const [fault, message] of faults) expect(() => validateRoutinePack(createRoutinePack(fault))).toThrow(message);
});

test('A pack of tap replies holds what it declares', () => {
  // 24 is the size of the built-in kind; 40 and 60 are the two ends of the range for the rolling
  // kind.
  for (const length of [24, 40, 60]) expect(validateTapReplyPack(createTapPack(length)).items).toHaveLength(length);
  // The length picks the kind of the sample. 39 is one short of the rolling range, and changing
  // only `packKind` on a pack of 24 or 40 shows that size and kind are checked together.
  const faults: [number, Fault<TapReplyPack>, string][] = [
    [39, {}, '40～60 条'],
    [24, { draw: ({ items }) => change(items[0]!, { replyType: 'affection' }) }, '类型分布不一致'],
    [24, { draw: (pack) => change(pack, { packKind: 'rolling' }) }, '40～60 条'],
    [40, { draw: (pack) => change(pack, { packKind: 'builtin-fallback' }) }, '配额不符合合同'],
    [40, { draw: ({ items }) => change(items[0]!.text, { 'zh-CN': '🌱'.repeat(11) }) }, '正文长度不符合合同'],
    [40, { draw: ({ items }) => change(items[0]!.text, { en: 'Tap number 1' }) }, '重复 ID 或正文'],
    [40, { forge: ({ items }) => change(items[0]!.text, { en: 'Tap number one' }) }, 'ID 校验失败'],
    [40, { forge: (pack) => change(pack, { minClientVersion: '0.0.1' }) }, 'packId 校验失败'],
  ];
  for (const [length, fault, message] of faults) {
    expect(() => validateTapReplyPack(createTapPack(length, fault))).toThrow(message);
  }
});

describe('A pack that came with the application', () => {
  let folder: string;
  beforeEach(() => {
    folder = temporaryFolder();
  });

  test('is the one that the record of its origin speaks of', () => {
    const [packPath, provenancePath] = [join(folder, 'pack.json'), join(folder, 'provenance.json')];
    const pack = createTapPack(24);
    const text = JSON.stringify(pack);
    const { packId } = pack;
    const record = {
      schemaVersion: 1,
      contentFamily: 'tap_reply',
      sourceBatchId: 'first',
      packId,
      sha256: sha256(text),
    };
    // Writes both files anew on each call. `told` is spread last, so it can make the record
    // contradict a pack that is itself intact.
    const load = (content: string, told = {}) => {
      writeFileSync(packPath, content);
      writeFileSync(provenancePath, JSON.stringify({ ...record, productionDate, generatedAt, ...told }));
      return loadTapReplyFallbackPack(packPath, provenancePath);
    };
    expect(load(text)).toEqual({ pack, sha256: sha256(text) });
    // One space at the end leaves the parsed JSON the same but changes the hash, so the bytes of
    // the file count and not just its content.
    expect(() => load(`${text} `)).toThrow('哈希与来源记录不一致');
    // Here the hash still fits, and only the date in the record differs from the one in the pack.
    expect(() => load(text, { generatedAt: '2028-03-01T00:00:00Z' })).toThrow('元数据与来源记录不一致');
    // The added 131072 spaces would also spoil the hash; the message shows that the size is judged
    // first.
    expect(() => load(text + ' '.repeat(128 * 1024))).toThrow('文件无效或过大');
    // A folder in place of the pack gives the same message as a file that is too large.
    expect(() => loadTapReplyFallbackPack(folder, provenancePath)).toThrow('文件无效或过大');
  });
});

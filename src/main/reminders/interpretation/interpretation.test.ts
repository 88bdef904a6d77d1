import { expect, test } from 'vitest';
import type { ReminderInterpretation } from '../../../shared/reminders.ts';
import { interpretReminderText, reinterpretReminderFields } from './interpretation.ts';

const moment = { now: Date.parse('2026-03-10T01:00:00.000Z'), timeZone: 'Asia/Shanghai' };
const read = (text: string, changes = {}) =>
  interpretReminderText(text, { ...moment, createId: () => 'a', ...changes });

/** "when: what", or "issue (what is asked for) when: what". */
function inShort(interpretation: ReminderInterpretation): string {
  if (interpretation.kind === 'no_match') return 'chat';
  if (interpretation.kind === 'needs_input') {
    const { issue, missingFields, recurrence, date, time, text } = interpretation.fields;
    return `${issue} (${missingFields}) ${[recurrence, date, time].filter(Boolean).join(' ')}: ${text}`;
  }
  const { schedule, text, nextFireAtUtc } = interpretation.proposal;
  return `${schedule.kind === 'daily' ? `daily ${schedule.localTime}, ` : ''}${nextFireAtUtc.slice(0, 16)}: ${text}`;
}

test.each([
  ['30分钟后提醒我起来活动', '2026-03-10T01:30: 起来活动'],
  ['2小时后提醒我：喝水', '2026-03-10T03:00: 喝水'],
  ['8760小时后提醒我喝水', '2027-03-10T01:00: 喝水'],
  ['8761小时后提醒我喝水', 'time_out_of_range (date,time) once: 喝水'],
  ['0分钟后提醒我喝水', 'time_out_of_range (date,time) once: 喝水'],
  ['5分钟后提醒我', 'missing_text (text) once 2026-03-10 09:05: '],
  ['每天晚上9点半提醒我写日记', 'daily 21:30, 2026-03-10T13:30: 写日记'],
  ['每天 7：05 提醒我吃药', 'daily 07:05, 2026-03-10T23:05: 吃药'],
  ['每天9:00提醒我喝水', 'daily 09:00, 2026-03-11T01:00: 喝水'],
  ['每天24:00提醒我喝水', 'invalid_time (time) daily: 喝水'],
  ['每天8:5提醒我喝水', 'time_ambiguous (time) daily: 喝水'],
  ['每天上午12点5分提醒我睡觉', 'daily 00:05, 2026-03-10T16:05: 睡觉'],
  ['每天下午12点提醒我吃饭', 'daily 12:00, 2026-03-10T04:00: 吃饭'],
  // An evening ends at midnight, which has the next date; its small hours may be meant either way.
  ['每天晚上12点提醒我睡觉', 'daily 00:00, 2026-03-10T16:00: 睡觉'],
  ['今天晚上12点提醒我睡觉', '2026-03-10T16:00: 睡觉'],
  ['明天晚上12点半提醒我睡觉', '2026-03-11T16:30: 睡觉'],
  ['今天晚上5点提醒我做饭', '2026-03-10T09:00: 做饭'],
  ['明天晚上3点提醒我看球', 'invalid_time (time) once 2026-03-11: 看球'],
  ['明天上午8点提醒我开会', '2026-03-11T00:00: 开会'],
  ['今天上午8点提醒我开会', 'time_in_past (date,time) once 2026-03-10 08:00: 开会'],
  ['2026-03-12 10:00提醒我交报告', '2026-03-12T02:00: 交报告'],
  ['2026-02-30 10:00提醒我交报告', 'invalid_date (date) once 2026-02-30 10:00: 交报告'],
  ['晚上提醒我收衣服', 'time_ambiguous (time,date) once: 收衣服'],
  ['明天提醒我', 'missing_text (text,time) once 2026-03-11: '],
  ['今晚提醒我准备明天的会议', 'time_ambiguous (time) once 2026-03-10: 准备明天的会议'],
  ['今天没空，明天提醒我', 'missing_text (text,time) once 2026-03-11: '],
  ['提醒我明天买菜', 'time_ambiguous (time) once 2026-03-11: 明天买菜'],
  ['后天提醒我交今天的报告', 'time_ambiguous (time,date) once: 交今天的报告'],
  ['下周一提醒我带明天发的书', 'time_ambiguous (time,date) once: 带明天发的书'],
  ['明年今天提醒我续费', 'time_ambiguous (time,date) once: 续费'],
  ['３０分钟后提醒我喝水', 'time_ambiguous (time,date) once: 喝水'],
  ['remind me in 5 minutes 提醒我，提醒我', 'time_ambiguous (time,date) once: 提醒我'],
  ['remind me in 10 minutes to stretch', '2026-03-10T01:10: stretch'],
  ['Remind me every day at 7:30 to take vitamins', 'daily 07:30, 2026-03-10T23:30: take vitamins'],
  ['remind me on 2026-03-11 at 9:00 to: call', '2026-03-11T01:00: call'],
  ['remind me tomorrow at 9:00', 'missing_text (text) once 2026-03-11 09:00: '],
  ['remind me today at 25:00 to rest', 'invalid_time (time) once 2026-03-10: rest'],
  ['remind me in 10 minutes tomorrow', 'missing_text (text,time) once 2026-03-11: '],
  ['remind me to call mom', 'time_ambiguous (time,date) once: call mom'],
  ['remind me the day after tomorrow at 9:00 to call', 'time_ambiguous (time,date) once: call'],
  ['remind me a week from tomorrow to call', 'time_ambiguous (time,date) once: call'],
  ["remind me in two days to hand in today's report", "time_ambiguous (time,date) once: hand in today's report"],
  ["remind me today about tomorrow's meeting", 'missing_text (text,time) once 2026-03-10: '],
  ['remind me today to pack for tomorrow', 'time_ambiguous (time) once 2026-03-10: pack for tomorrow'],
  ["remind me to send today's report tomorrow", "time_ambiguous (time) once 2026-03-11: send today's report tomorrow"],
  ['remind me every day to drink water', 'time_ambiguous (time) daily: drink water'],
  ['remind me to buy\nmilk', 'missing_text (text,date,time) once: '],
  ['what a nice day', 'chat'],
  ['You remind me of him', 'chat'],
  ['remind men', 'chat'],
  [' \n', 'chat'],
])('reads %j', (text, meaning) => {
  expect(inShort(read(text))).toBe(meaning);
});

test('letters are counted as a reader counts them', () => {
  const plant = (count: number) => inShort(read(`remind me in 1 hour to ${'🌱'.repeat(count)}`)).split(':')[0];
  expect([plant(280), plant(281)]).toEqual(['2026-03-10T02', 'text_out_of_range (text) once 2026-03-10 10']);
});

test('a time that the clock jumps over comes as soon as there is one', () => {
  const inBerlin = { timeZone: 'Europe/Berlin', now: Date.parse('2026-03-28T12:00Z') };
  expect(inShort(read('remind me tomorrow at 2:30 to sleep', inBerlin))).toBe('2026-03-29T01:00: sleep');
  expect(() => read('hi', { timeZone: 'Moon/Base' })).toThrow('Invalid time zone: Moon/Base');
  expect(() => read('hi', { now: Number.NaN })).toThrow('Invalid current time');
});

test('no long message holds up the chat', () => {
  const blanks = ' '.repeat(32_000);
  const begun = process.threadCpuUsage();
  for (const text of [
    `1${blanks}x提醒我`,
    `每天${blanks}上午${blanks}`,
    `每天上午9点5${blanks}x提醒我`,
    `今天9:00${blanks}x提醒我`,
    `remind me${blanks}in`,
    `remind me in 5${blanks}hours${blanks}to${blanks}\nx`,
    `remind me ${'to '.repeat(10_000)}\nx`,
    `提醒我${'，'.repeat(32_000)}x`,
    '提醒我'.repeat(10_000),
    '1'.repeat(32_000),
  ]) {
    read(text);
  }
  expect(process.threadCpuUsage(begun).user / 1000).toBeLessThan(200);
});

test('what was edited keeps its place', () => {
  const kept = { proposalId: 'b', revision: 2, createdAt: 'then', expiresAt: 'soon' };
  const edit = (changes: object) =>
    reinterpretReminderFields(
      { text: ' ，喝水 ', recurrence: 'once', date: '2026-03-10', time: '10:00', locale: 'zh', ...changes },
      { ...moment, ...kept },
    );
  expect(edit({})).toMatchObject({ proposal: { ...kept, text: '喝水', nextFireAtUtc: '2026-03-10T02:00:00.000Z' } });
  expect(edit({ time: '08:00' })).toMatchObject({ proposalId: 'b', revision: 2, expiresAt: 'soon' });
  const answers = [
    { time: '08:00' },
    { text: ' ' },
    { time: null },
    { date: null },
    { recurrence: 'daily', date: null, time: '09:00' },
  ].map((changes) => inShort(edit(changes)));
  expect(answers).toEqual([
    'time_in_past (date,time) once 2026-03-10 08:00: 喝水',
    'missing_text (text) once 2026-03-10 10:00: ',
    'time_ambiguous (time) once 2026-03-10: ，喝水',
    'time_ambiguous (time,date) once 10:00: ，喝水',
    'daily 09:00, 2026-03-11T01:00: 喝水',
  ]);
});

/*
 * Drives DiagnosticLog in a real folder with a clock that is moved by hand, and reads back the
 * files it wrote. Each test gets a new clock, log and folder path; the folder itself is not
 * created, so start() makes it or meets what the test put there. Failures do not reach the caller
 * but go to console.error, which is why that is spied on for the whole file and cleared before
 * each test.
 */
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { DiagnosticLog, detectPriorLaunch } from './diagnosticLog.ts';

const hour = 60 * 60 * 1000;
/**
 * 100 ms before midnight UTC on 3 May (months count from 0), so a small step of the clock reaches
 * the next day's file.
 */
const evening = Date.UTC(2026, 4, 3, 23, 59, 59, 900);

let directory: string;
let clock: ManualClock;
let log: DiagnosticLog;
const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
beforeEach(() => {
  directory = join(temporaryFolder(), 'logs');
  clock = new ManualClock(evening);
  log = new DiagnosticLog({ clock });
  complaints.mockClear();
});

/**
 * Starting writes an app.start record of its own, so a test's first record is the second line of
 * the file.
 */
const start = () => log.initLogging({ directory, version: '1.2.3' });
const lines = (name: string): unknown[] =>
  readFileSync(join(directory, name), 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));

test('one file a day, rotated when it is full, thrown away after 14 days', () => {
  expect(detectPriorLaunch(directory)).toBe(false);
  // Made beforehand with a wider mode, to show that start() also narrows a folder that already
  // exists.
  mkdirSync(directory, { mode: 0o755 });
  start();
  expect(statSync(directory).mode & 0o777).toBe(0o700);
  expect(detectPriorLaunch(directory)).toBe(true);
  clock.advance(200);
  log.logInfo('pet.wakes');
  expect(readdirSync(directory)).toEqual(['vantrel-2026-05-03.jsonl', 'vantrel-2026-05-04.jsonl']);

  const today = join(directory, 'vantrel-2026-05-04.jsonl');
  expect(statSync(today).mode & 0o777).toBe(0o600);
  // Stretches the file to one byte below the limit, so the next record still goes in and takes it
  // past the limit. Cut to exactly 5,242,880 bytes afterwards, it counts as full and is renamed
  // before the following record is written.
  truncateSync(today, 5_242_879);
  log.logInfo('pet.fits');
  truncateSync(today, 5_242_880);
  log.logInfo('pet.moves');
  const rotated = `vantrel-2026-05-04-${clock.now()}.jsonl`;
  expect(readdirSync(directory)).toContain(rotated);
  expect(lines('vantrel-2026-05-04.jsonl')).toEqual([
    { timestamp: '2026-05-04T00:00:00.100Z', level: 'info', event: 'pet.moves', details: {} },
  ]);

  const aged = (name: string, hours: number) => {
    writeFileSync(join(directory, name), '');
    const time = (clock.now() - hours * hour) / 1000;
    utimesSync(join(directory, name), time, time);
  };
  // The limit is 336 hours, so 337 is too old and 335 is not. notes.txt is far older but has no
  // log name, so it stays.
  aged('vantrel-2026-04-20.jsonl', 337);
  aged('vantrel-2026-04-21.jsonl', 335);
  aged('notes.txt', 1000);
  start();
  const names = readdirSync(directory);
  expect(names).not.toContain('vantrel-2026-04-20.jsonl');
  expect(names).toEqual(expect.arrayContaining(['vantrel-2026-04-21.jsonl', 'notes.txt', rotated]));

  for (let times = 1; times <= 25; times++) {
    truncateSync(today, 5_242_880);
    // The name of a rotated file ends in the time in milliseconds; without this step the next one
    // would replace it.
    clock.advance(1);
    log.logInfo('pet.dizzy');
  }
  // The newest ones, and the note.
  expect(readdirSync(directory)).toHaveLength(21);
  expect(lines('vantrel-2026-05-04.jsonl')).toHaveLength(1);
});

test('a record that a full disk has cut off costs no other', () => {
  start();
  const file = join(directory, 'vantrel-2026-05-03.jsonl');
  // Half a record without a line end. The next write sees that the last byte is no line break and
  // puts one first, so the half line stays alone.
  appendFileSync(file, '{"timestamp":"2026-05');
  log.logInfo('pet.wakes');
  log.logInfo('pet.eats');
  const [, half, ...others] = readFileSync(file, 'utf8').split('\n');
  expect(half).toBe('{"timestamp":"2026-05');
  expect(others).toEqual([expect.stringContaining('pet.wakes'), expect.stringContaining('pet.eats'), '']);
});

test('no key, token or word of the user reaches the file', () => {
  start();
  // The code is not copied from an error, just name, message and stack, so E_SECRET must not
  // appear.
  const error = Object.assign(new Error('401 for Authorization: bearer abc.DEF/g+h=='), { code: 'E_SECRET' });
  log.logError('chat.failed', error, {
    accessToken: 'a',
    tokens: 12,
    CONTENT: { text: 'hello' },
    message: 'key sk-1234567 is short, sk-12345678 is not',
    calls: [{ apiKey: 'k', url: 'https://example.com/?a=1&Access-Token=secret#top' }],
    body: '{"x-api-key" : "one two", "id": "kept"}',
  });
  const name = 'vantrel-2026-05-03.jsonl';
  expect(lines(name)[1]).toEqual({
    timestamp: '2026-05-03T23:59:59.900Z',
    level: 'error',
    event: 'chat.failed',
    details: {
      accessToken: '[REDACTED]',
      tokens: 12,
      CONTENT: '[REDACTED]',
      message: 'key sk-1234567 is short, sk-[REDACTED] is not',
      calls: [{ apiKey: '[REDACTED]', url: 'https://example.com/?a=1&Access-Token=[REDACTED]#top' }],
      body: '{"x-api-key" : "[REDACTED]", "id": "kept"}',
      error: { name: 'Error', message: '401 for Authorization: Bearer [REDACTED]', stack: expect.any(String) },
    },
  });
  // The stack usually repeats the message, and above it may be any string, so the whole file is
  // searched.
  expect(readFileSync(join(directory, name), 'utf8')).not.toMatch(/abc\.DEF|E_SECRET/);
});

test('logging that cannot work complains once and disturbs nobody', () => {
  log.logInfo('before.start');
  expect(() => log.getLogDirectory()).toThrow('日志系统尚未初始化');
  // The folder cannot be made, so logging stays off and the later record is dropped without a
  // second complaint.
  writeFileSync(directory, 'a file where the folder should be');
  start();
  log.logInfo('after.failure');
  expect(complaints).toHaveBeenCalledExactlyOnceWith('[logging] 初始化失败：', expect.any(Error));
  expect(() => log.getLogDirectory()).toThrow('日志系统尚未初始化');

  rmSync(directory);
  start();
  const circular: Record<string, unknown> = {};
  // Redaction would follow this loop without end. The error it runs into is caught before anything
  // is written, which leaves two lines: the start and the recovery.
  circular.itself = circular;
  log.logInfo('pet.dizzy', circular);
  expect(complaints).toHaveBeenLastCalledWith('[logging] 写入日志失败：', expect.any(Error));
  log.logInfo('pet.recovers');
  expect(lines('vantrel-2026-05-03.jsonl')).toHaveLength(2);
});

import { appendFileSync, closeSync, openSync, readdirSync, readSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { systemDisk } from '../base/disk.ts';
import type { Log } from '../base/log.ts';
import { redactLogValue } from './redaction.ts';

const rotationBytes = 5 * 1024 * 1024;
const retentionMs = 336 * 60 * 60 * 1000;
/** Together 100 MB: an error that repeats itself all the time must not fill the disk. */
const mostFiles = 20;

const isLogFile = (name: string) => name.startsWith('vantrel-') && name.endsWith('.jsonl');

/** Whether an earlier launch left its log: asked before this launch writes its own. */
export function detectPriorLaunch(directory: string): boolean {
  try {
    return readdirSync(directory).some(isLogFile);
  } catch {
    return false;
  }
}

/** JSON lines, one file a day (UTC). Never throws when writing fails. */
export class DiagnosticLog implements Log {
  readonly #clock: Clock;
  /** Undefined while logging is off. */
  #directory: string | undefined;

  constructor({ clock }: { clock: Clock }) {
    this.#clock = clock;
  }

  initLogging({ directory, version }: { directory: string; version: string }): void {
    try {
      systemDisk.createFolder(directory);
      this.#removeOldFiles(directory);
      this.#directory = directory;
      this.logInfo('app.start', { version, platform: process.platform, arch: process.arch });
      // Last, since some file systems do not support modes.
      systemDisk.setMode(directory, 0o700);
    } catch (error) {
      console.error('[logging] 初始化失败：', error);
    }
  }

  getLogDirectory(): string {
    if (this.#directory === undefined) throw new Error('日志系统尚未初始化');
    return this.#directory;
  }

  logInfo(event: string, details: Record<string, unknown> = {}): void {
    this.#writeLogRecord('info', event, details);
  }

  logError(event: string, error: unknown, details: Record<string, unknown> = {}): void {
    this.#writeLogRecord('error', event, { ...details, error });
  }

  #writeLogRecord(level: 'info' | 'error', event: string, details: Record<string, unknown>): void {
    if (this.#directory === undefined) return;
    try {
      const now = this.#clock.now();
      const timestamp = new Date(now).toISOString();
      const day = join(this.#directory, `vantrel-${timestamp.slice(0, 10)}`);
      const file = `${day}.jsonl`;
      const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
      const isFull = size >= rotationBytes;
      if (isFull) renameSync(file, `${day}-${now}.jsonl`);
      const record = JSON.stringify({ timestamp, level, event, details: redactLogValue(details) });
      const start = size && !isFull && !endsLine(file, size) ? '\n' : '';
      appendFileSync(file, `${start}${record}\n`, { mode: 0o600 });
      if (isFull) this.#removeOldFiles(this.#directory);
    } catch (error) {
      console.error('[logging] 写入日志失败：', error);
    }
  }

  #removeOldFiles(directory: string): void {
    const paths = readdirSync(directory).flatMap((name) => (isLogFile(name) ? join(directory, name) : []));
    const files = paths.map((path) => ({ path, writtenAt: statSync(path).mtimeMs }));
    files.sort((a, b) => b.writtenAt - a.writtenAt);
    for (const [place, { path, writtenAt }] of files.entries()) {
      if (place >= mostFiles || this.#clock.now() - writtenAt > retentionMs) rmSync(path);
    }
  }
}

/** A full disk, or the end of the machine's power, may have left half a record. */
function endsLine(path: string, size: number): boolean {
  const last = Buffer.alloc(1);
  const file = openSync(path, 'r');
  try {
    readSync(file, last, 0, 1, size - 1);
  } finally {
    closeSync(file);
  }
  return last.toString() === '\n';
}

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

const lead = 1500;

/** The time at which the application lives. It goes on by itself from wherever it was set. */
export class OtherTime {
  readonly #folder = mkdtempSync(join(tmpdir(), 'time-'));
  readonly #file = join(this.#folder, 'ahead');
  readonly environment = {
    NODE_OPTIONS: `--import ${join(import.meta.dirname, '../fakes/otherTime.ts')}`,
    VANTREL_TEST_TIME: this.#file,
  };

  #aheadMs = 0;

  /** Begins now, or where it is set. Days after today count from 1; the pages stay in today. */
  constructor(...at: Parameters<OtherTime['set']> | []) {
    onTestFinished(() => rmSync(this.#folder, { recursive: true }));
    if (at.length) this.set(...at);
    else this.pass(0);
  }

  now(): number {
    return Date.now() + this.#aheadMs;
  }

  pass(milliseconds: number): void {
    this.#aheadMs += milliseconds;
    writeFileSync(this.#file, String(this.#aheadMs));
  }

  /** The time is "HH:mm" on the user's clock. */
  set(days: number, time: string): void {
    const [hour, minute] = time.split(':').map(Number);
    const day = new Date();
    day.setDate(day.getDate() + days);
    day.setHours(hour!, minute, 0, -lead);
    this.pass(day.getTime() - this.now());
  }
}

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';

const lead = 1500;

/** Moves the clock of an application ahead, which runs on from there. */
export class OtherTime {
  readonly #file = join(temporaryFolder(), 'ahead');
  readonly environment = {
    NODE_OPTIONS: `--import ${join(import.meta.dirname, '../fakes/otherTime.ts')}`,
    VANTREL_TEST_TIME: this.#file,
  };

  #aheadMs = 0;

  /** Starts with the real time, or with that of `set`. Only the main process is moved; pages keep the real time. */
  constructor(...at: Parameters<OtherTime['set']> | []) {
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

  /** Moves to a time of day, "HH:mm", so many days from today. */
  set(days: number, time: string): void {
    const [hour, minute] = time.split(':').map(Number);
    const day = new Date();
    day.setDate(day.getDate() + days);
    day.setHours(hour!, minute, 0, -lead);
    this.pass(day.getTime() - this.now());
  }
}

import { cpSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { holdDatabase, ReminderHome, type ReminderRuntime } from '../../../test/harness/reminderHome.ts';
import type { ReminderListItem, ReminderSchedule } from '../../shared/reminders.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { nextDailyFire, toZonedParts } from '../base/zonedTime.ts';

/** `LIVES=5000 npx vitest run lives` for a thorough run, which takes some minutes. */
const lives = Number(process.env.LIVES ?? 60);

const minute = 60_000;
const maxLateness = 120 * minute;
const zones = ['Asia/Shanghai', 'Europe/Berlin', 'America/New_York', 'Australia/Lord_Howe'];

const minutes = (min: number, max: number) => fc.integer({ min, max });
const which = fc.nat(20);
const time = fc.tuple(fc.nat(23), fc.nat(59)).map((parts) => parts.map((part) => `${part}`.padStart(2, '0')).join(':'));
const event = fc.oneof(
  fc.record({ is: fc.constant('once'), minutes: minutes(1, 3_000) }),
  fc.record({ is: fc.constant('daily'), time }),
  fc.record({ is: fc.constant('edit'), which, time }),
  fc.record({ is: fc.constant('cancel'), which }),
  fc.record({ is: fc.constant('answer'), which, how: fc.constantFrom('complete', 'snooze', 'cancel') }),
  fc.record({ is: fc.constant('wait'), minutes: minutes(1, 3_000) }),
  fc.record({ is: fc.constant('sleep'), minutes: minutes(1, 3_000) }),
  fc.record({ is: fc.constant('set clock'), minutes: minutes(-3_000, 3_000) }),
  fc.record({ is: fc.constant('travel'), zone: fc.constantFrom(...zones) }),
  fc.record({ is: fc.constant('restart'), minutes: minutes(0, 3_000) }),
  fc.record({ is: fc.constant('kill'), steps: fc.nat(30) }),
  fc.record({ is: fc.constant('hold database'), writes: fc.nat(6), minutes: minutes(1, 100) }),
  fc.record({ is: fc.constant('lock secrets'), minutes: minutes(1, 1_000) }),
);
type Event = typeof event extends fc.Arbitrary<infer Value> ? Value : never;

/** A reminder as the user last confirmed it. */
interface Wish {
  revision: number;
  schedule: ReminderSchedule;
  /** For daily ones: earlier times do not count. */
  since: number;
}

/** Plays one user on one machine and checks that every reminder comes as promised. */
class Life {
  readonly home = new ReminderHome();
  readonly #wishes = new Map<string, Wish>();
  readonly #texts = new Map<string, string>();
  readonly #snoozes = new Map<string, { reminderId: string; at: number }>();
  readonly #answered = new Set<string>();
  readonly #shown = new Set<string>();
  /** Something failed while reminders were due: they may come a second time. */
  #mayRepeat = true;
  #runtime!: ReminderRuntime;
  #disk = new MortalDisk();
  #afterlife: string | undefined;
  #hasTravelled = false;
  #isHeld = false;
  #said = 0;

  async begin(diesAt = Number.POSITIVE_INFINITY): Promise<void> {
    const mortal = new MortalDisk(diesAt);
    this.#disk = mortal;
    const disk = new Proxy(mortal, {
      get: (_, name: keyof MortalDisk) => {
        const step = mortal[name];
        if (typeof step !== 'function') return step;
        return (...given: never[]) => {
          const wasDead = mortal.isDead;
          try {
            return (step as (...given: never[]) => unknown).apply(mortal, given);
          } finally {
            if (mortal.isDead && !wasDead) this.#copyWhatStays();
          }
        };
      },
    });
    this.#runtime = await this.home.start({ disk, notifications: { isSupported: () => true, show: this.#show } });
    await this.#look();
  }

  async end(): Promise<void> {
    await this.#runtime.shutdown();
    this.home.delete();
  }

  async live(event: Event): Promise<void> {
    await this.#do(event);
    if (!this.#disk.isDead) return;
    await this.#runtime.shutdown().catch(() => {});
    this.home.delete();
    this.home.folder = this.#afterlife!;
    this.#afterlife = undefined;
    this.#mayRepeat = true;
    await this.begin();
    await this.#recollect();
  }

  /** Called when the process "dies": what it still writes afterwards must not count. */
  #copyWhatStays(): void {
    this.#afterlife = temporaryFolder();
    cpSync(this.home.folder, this.#afterlife, { recursive: true });
  }

  readonly #show = ({ id = '' }: { id?: string }) => {
    const late = this.#now - Date.parse(id.replace(/^occ:[^:]+:\d+:/, ''));
    if (!this.#disk.isDead) {
      expect(late, id).toBeGreaterThanOrEqual(0);
      expect(late, id).toBeLessThanOrEqual(maxLateness);
      if (!this.#mayRepeat) expect(this.#shown, 'shown twice').not.toContain(id);
      this.#shown.add(id);
    }
    return { on: () => () => {}, close: () => {} };
  };

  get #now(): number {
    return this.home.clock.now();
  }

  async #do(event: Event): Promise<void> {
    const { clock } = this.home;
    switch (event.is) {
      case 'once': {
        const { date, time } = toZonedParts(this.#now + event.minutes * minute + minute, this.home.timeZone);
        return this.#create({ recurrence: 'once', date, time });
      }
      case 'daily':
        return this.#create({ recurrence: 'daily', date: null, time: event.time });
      case 'edit': {
        const reminder = await this.#pick(event.which);
        if (!reminder) return;
        const text = this.#say();
        const { id, revision: expectedRevision } = reminder;
        const change = { id, expectedRevision, text, recurrence: 'daily', date: null, time: event.time } as const;
        return this.#learn(await this.#runtime.service.updateReminder(change), text);
      }
      case 'cancel': {
        const reminder = await this.#pick(event.which);
        if (!reminder) return;
        const { id, revision: expectedRevision } = reminder;
        const answer = await this.#runtime.service.cancelReminder({ id, expectedRevision });
        if (this.#succeeds(answer)) this.#forget(id);
        return this.#look();
      }
      case 'answer':
        return this.#answer(event);
      case 'wait':
        return this.#wait(event.minutes);
      case 'sleep':
        clock.jump(event.minutes * minute);
        this.home.power.emit('resume');
        return this.#look();
      case 'set clock':
        clock.jump(event.minutes * minute);
        // Times just before the new one have already come once.
        if (event.minutes < 0) this.#countFromNow();
        return;
      case 'travel':
        this.home.timeZone = event.zone;
        this.#hasTravelled = true;
        return;
      case 'restart':
        if (!(await this.#quit())) return;
        clock.jump(event.minutes * minute);
        return this.begin();
      case 'kill':
        if (await this.#quit()) await this.begin(event.steps);
        return;
      case 'hold database':
        return this.#hold(event);
      case 'lock secrets':
        if (!(await this.#quit())) return;
        this.home.secrets.available = false;
        this.#runtime = await this.home.start();
        await this.#wait(event.minutes, false);
        await this.#runtime.shutdown();
        this.home.secrets.available = true;
        this.home.troubles.length = 0;
        return this.begin();
    }
  }

  /** Returns false when the process dies meanwhile. */
  async #quit(): Promise<boolean> {
    await this.#runtime.shutdown();
    return !this.#disk.isDead;
  }

  async #create(when: { recurrence: 'once' | 'daily'; date: string | null; time: string }): Promise<void> {
    const text = this.#say();
    this.#learn(await this.#runtime.service.createReminder({ ...when, text, locale: 'en' }), text);
    await this.#look();
  }

  async #answer({ which, how }: { which: number; how: 'complete' | 'snooze' | 'cancel' }): Promise<void> {
    const waiting = await this.#runtime.delivery.listDeliveries();
    const delivery = waiting.ok && waiting.items[which % waiting.items.length];
    if (!delivery) return;
    const { occurrenceId, reminderId } = delivery;
    const answer = await this.#runtime.delivery[`${how}Delivery`](occurrenceId);
    if (!this.#succeeds(answer)) return;
    this.#answered.add(occurrenceId);
    if (how === 'snooze') this.#snoozes.set(occurrenceId, { reminderId, at: this.#now + 10 * minute });
    if (how === 'cancel') this.#forget(reminderId);
    await this.#look();
  }

  async #hold({ writes, minutes }: { writes: number; minutes: number }): Promise<void> {
    const release = holdDatabase(writes);
    this.#isHeld = true;
    try {
      await this.#create({ recurrence: 'daily', date: null, time: '12:00' });
      await this.#wait(minutes, false);
    } finally {
      release();
      this.#isHeld = false;
    }
    this.#mayRepeat = true;
    // 15 minutes until the next try, and the time for which a claim holds.
    await this.#wait(18, false);
    await this.#recollect();
  }

  /** Time passes while the machine is awake. */
  async #wait(minutes: number, isWatched = true): Promise<void> {
    const { clock } = this.home;
    const end = this.#now + minutes * minute;
    let alarms = 0;
    while (clock.nextAlarm <= end && !this.#disk.isDead) {
      expect(alarms++, 'passes without an end').toBeLessThan(minutes + 20);
      clock.advance(clock.nextAlarm - this.#now);
      for (let turn = 0; turn < 30; turn++) await nextTurn();
      if (isWatched) await this.#look();
    }
    clock.advance(Math.max(0, end - this.#now));
  }

  /** After each pass: everything that has come was shown, and nothing that was answered waits. */
  async #look(): Promise<void> {
    for (let turn = 0; turn < 30; turn++) await nextTurn();
    if (this.#disk.isDead || this.#isHeld) return;
    // Expectations that fail in `#show` end up here too.
    const troubles = this.home.troubles.splice(0).map(([event, error]) => `${event} ${error}`);
    if (!this.#mayRepeat) expect(troubles.join()).toBe('');
    this.#mayRepeat = false;
    if (this.#hasTravelled) this.#countFromNow();
    this.#hasTravelled = false;
    const due: string[] = [];
    const expectAt = (id: string, revision: number, at: number) => {
      if (at <= this.#now && this.#now - at <= maxLateness) due.push(`occ:${id}:${revision}:${iso(at)}`);
    };
    for (const [id, { revision, schedule, since }] of this.#wishes) {
      if (schedule.kind === 'one_time') expectAt(id, revision, Date.parse(schedule.dueAtUtc));
      else {
        const next = nextDailyFire(schedule.localTime, this.#now - maxLateness - 1, this.home.timeZone);
        if (next > since) expectAt(id, revision, next);
      }
    }
    for (const { reminderId, at } of this.#snoozes.values()) {
      const wish = this.#wishes.get(reminderId);
      if (wish) expectAt(reminderId, wish.revision, at);
    }
    expect([...this.#shown]).toEqual(expect.arrayContaining(due));
    const waiting = await this.#runtime.delivery.listDeliveries();
    if (!waiting.ok) throw new Error(waiting.error.code);
    expect(waiting.items.filter(({ occurrenceId }) => this.#answered.has(occurrenceId))).toEqual([]);
  }

  /** After a failure the last change may or may not be stored. All others must be. */
  async #recollect(): Promise<void> {
    const stored = await this.#list();
    expect(stored.map(({ id }) => id)).toEqual(expect.arrayContaining([...this.#wishes.keys()]));
    for (const { id, text, revision, schedule, status } of stored) {
      const isLastSaid = text === `words ${this.#said}`;
      if (!isLastSaid) expect(text).toBe(this.#texts.get(id));
      if (status === 'cancelled') this.#forget(id);
      else if (this.#wishes.get(id)?.revision !== revision) this.#wish({ id, revision, schedule }, text!);
    }
  }

  async #list(): Promise<ReminderListItem[]> {
    const answer = await this.#runtime.service.listReminders({ limit: 100 });
    if (!answer.ok) throw new Error(answer.error.code);
    return answer.page.items;
  }

  async #pick(which: number): Promise<ReminderListItem | undefined> {
    const scheduled = (await this.#list()).filter(({ status }) => status === 'scheduled');
    return scheduled[which % scheduled.length];
  }

  #say(): string {
    return `words ${++this.#said}`;
  }

  #succeeds(answer: { ok: boolean }): boolean {
    if (!this.#isHeld && !this.#disk.isDead) expect(answer).toMatchObject({ ok: true });
    return answer.ok && !this.#disk.isDead;
  }

  #learn(answer: Awaited<ReturnType<ReminderRuntime['service']['createReminder']>>, text: string): void {
    if (this.#succeeds(answer) && answer.ok) this.#wish(answer.reminder, text);
  }

  #wish({ id, revision, schedule }: Pick<ReminderListItem, 'id' | 'revision' | 'schedule'>, text: string): void {
    this.#forget(id);
    this.#wishes.set(id, { revision, schedule, since: this.#now });
    this.#texts.set(id, text);
  }

  #countFromNow(): void {
    for (const wish of this.#wishes.values()) wish.since = Math.max(wish.since, this.#now);
  }

  #forget(id: string): void {
    this.#wishes.delete(id);
    for (const [source, { reminderId }] of this.#snoozes) if (reminderId === id) this.#snoozes.delete(source);
  }
}

const iso = (instant: number) => new Date(instant).toISOString();

test('whatever happens to the machine, what falls due is shown once and in time', {
  timeout: 30_000 + lives * 5_000,
}, async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(event, { minLength: 3, maxLength: 25 }), async (events) => {
      const life = new Life();
      await life.begin();
      try {
        for (const event of events) await life.live(event);
      } finally {
        await life.end();
      }
    }),
    { numRuns: lives },
  );
});

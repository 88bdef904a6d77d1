import { randomUUID } from 'node:crypto';
import type { Clock } from '../../shared/clock.ts';
import { type Off, together } from '../../shared/emitter.ts';
import { routineSceneFor } from '../../shared/i18n/proactive.ts';
import type {
  ProactiveFeedback,
  ProactiveFeedbackResult,
  ProactiveMoment,
  ProactivePrompt,
  ProactiveSourceContext,
} from '../../shared/proactive.ts';
import type { DockEdge, Language } from '../../shared/values.ts';
import type { Log } from '../base/log.ts';
import { dateOf } from './base/contentState.ts';
import type { RoutineContentService, RoutineSelection } from './checkIns/routineContentService.ts';
import type { ProactiveContentService } from './lines/proactiveContentService.ts';
import { nextProactiveSlot, type ProactiveSlot } from './proactiveSlots.ts';

const minuteMs = 60_000;
const proactiveSlotMs = 30 * minuteMs;
/** Looks again at least this often, since the clock or the time zone may have changed. */
const longestWaitMs = 15 * minuteMs;
const proactiveIdleThresholdMs = 30 * minuteMs;
/** A slot that is missed by more than this is skipped. */
const proactiveSlotGraceMs = 15 * minuteMs;
const ambientLineLifetimeMs = minuteMs;
const conversationSeedLifetimeMs = 90 * minuteMs;
const companionLinesPerDay = 2;

export interface ProactiveSchedulerGiven {
  clock: Clock;
  /** The zone of the machine at this moment. */
  getTimeZone(): string;
  getLanguage(): Language;
  /** Whether the user is busy with the pet, or the pet with something else. */
  isOccupied(): boolean;
  pet: {
    getPetWindow(): { isVisible(): boolean } | null;
    currentPetWindowState(): { edge: DockEdge };
    showPetInactive(): void;
  };
  /** Whether the user wants check-ins. */
  checkInSwitch: {
    isProactivePromptsEnabled(): boolean;
    storeProactivePromptsEnabled(enabled: boolean): void;
  };
  powerEvents: { on(event: 'resume', listener: () => void): Off };
  /** Shows a prompt in the pet's page; null removes it. */
  push(prompt: ProactivePrompt | null): void;
  log: Log;
}

/** A shown line that the user can still rate. */
interface ProactiveFeedbackEntry {
  line: ProactiveSourceContext;
  expiresAt: string;
  localDate: string;
  feedback: ProactiveFeedback | null;
}

/** Lets the pet speak of its own accord at the right moments, and keeps the latest prompt. */
export class ProactiveScheduler {
  readonly #given: ProactiveSchedulerGiven;
  readonly #lines: ProactiveContentService | undefined;
  readonly #checkIns: RoutineContentService | undefined;
  readonly #said = new Map<string, ProactiveFeedbackEntry>();
  #current: ProactivePrompt | null = null;
  #idleSince: number;
  #slot: ProactiveSlot;
  #disarm: Off = () => {};

  /** A family is undefined when its pack could not be loaded. */
  constructor(
    given: ProactiveSchedulerGiven,
    families: { lines: ProactiveContentService | undefined; checkIns: RoutineContentService | undefined },
  ) {
    this.#given = given;
    this.#lines = families.lines;
    this.#checkIns = families.checkIns;
    this.#idleSince = given.clock.now();
    this.#slot = this.#arm(this.#idleSince);
  }

  start(): Off {
    const { powerEvents, push } = this.#given;
    return together(
      powerEvents.on('resume', () => {
        // The timers of the page slept too, so it may still show an expired prompt.
        if (this.#current && this.#isOver(this.#current)) this.dismissPrompt(this.#current.id);
        this.#wake();
      }),
      () => this.#disarm(),
      () => push(null),
    );
  }

  recordUserChat(promptId?: string): void {
    this.#idleSince = this.#given.clock.now();
    if (promptId === undefined) this.#current = null;
  }

  /** Returns the prompt if a chat message can answer it. */
  peekPrompt(promptId: string): ProactivePrompt | null {
    if (this.#current?.id !== promptId) return null;
    if (this.#isOver(this.#current)) this.#current = null;
    return this.#current?.kind === 'conversation_seed' ? this.#current : null;
  }

  consumePrompt(promptId: string): boolean {
    const isCurrent = this.#current?.id === promptId;
    if (isCurrent) this.#current = null;
    return isCurrent;
  }

  dismissPrompt(promptId: string): boolean {
    const isCurrent = this.consumePrompt(promptId);
    if (isCurrent) this.#given.push(null);
    const said = this.#said.get(promptId);
    if (said && !said.feedback) this.#lines?.recordNeutralClosure(said.localDate);
    return isCurrent;
  }

  setFeedback(promptId: string, feedback: ProactiveFeedback | null): ProactiveFeedbackResult {
    this.#pruneExpiredFeedback();
    const said = this.#said.get(promptId);
    if (!said || !this.#lines) return { ok: false, changed: false, feedback: null };
    const changed = this.#lines.setFeedback(said.line, feedback);
    said.feedback = feedback;
    return { ok: true, changed, feedback };
  }

  setRoutineRemindersEnabled(enabled: boolean): void {
    if (typeof enabled !== 'boolean') throw new TypeError('日常提醒开关无效');
    this.#given.checkInSwitch.storeProactivePromptsEnabled(enabled);
    if (enabled) this.#idleSince = this.#given.clock.now();
    else if (this.#current?.origin === 'routine-reminder') this.dismissPrompt(this.#current.id);
  }

  #arm(from: number): ProactiveSlot {
    const { clock, getTimeZone } = this.#given;
    this.#slot = nextProactiveSlot(from, getTimeZone());
    this.#disarm();
    this.#disarm = clock.after(Math.min(Math.max(0, this.#slot.at - clock.now()), longestWaitMs), this.#wake);
    return this.#slot;
  }

  /** Checks the time itself: timers come early, stand still while the machine sleeps, and ignore a new time or zone. */
  readonly #wake = (): void => {
    const { clock, getTimeZone, log } = this.#given;
    const now = clock.now();
    if (now < this.#slot.at) this.#arm(now);
    else if (this.#slot.timeZone !== getTimeZone()) this.#arm(this.#slot.at);
    else {
      this.#pruneExpiredFeedback();
      try {
        if (this.#maySpeak(now)) this.#speak(now);
      } catch (error) {
        log.logError('proactivePrompt.failed', error);
      }
      this.#arm(now + 1000);
    }
  };

  #maySpeak(now: number): boolean {
    const { isOccupied, pet } = this.#given;
    // After the clock was set back, the last chat would lie in the future.
    this.#idleSince = Math.min(this.#idleSince, now);
    return (
      now - this.#idleSince >= proactiveIdleThresholdMs &&
      now - this.#slot.at <= proactiveSlotGraceMs &&
      pet.currentPetWindowState().edge === 'free' &&
      !isOccupied()
    );
  }

  /** Says a line if there is one, else a check-in. For a check-in also a hidden pet is shown. */
  #speak(now: number): void {
    const { getLanguage, pet, checkInSwitch } = this.#given;
    const language = getLanguage();
    const window = pet.getPetWindow();
    const line = window?.isVisible() && this.#selectLine(language);
    const checkIn = !line && checkInSwitch.isProactivePromptsEnabled() && this.#selectCheckIn(language);
    if (line) this.#sayLine(line, now);
    if (!checkIn) return;
    // Without the keyboard focus: the user may be typing elsewhere.
    if (window && !window.isVisible()) pet.showPetInactive();
    const { moment, reminderType, source } = checkIn;
    const kind = 'conversation_seed';
    this.#say(
      { ...emission(now, kind), origin: 'routine-reminder', kind, language, ...checkIn },
      { moment, reminderType, source },
    );
  }

  #selectLine(language: Language): ProactiveSourceContext | undefined {
    try {
      return this.#lines?.select(this.#slot.moment, language, companionLinesPerDay);
    } catch (error) {
      // Check-ins still work, with a state of their own.
      this.#given.log.logError('proactivePrompt.lineFailed', error);
      return undefined;
    }
  }

  #sayLine(line: ProactiveSourceContext, now: number): void {
    const { moment, kind, primaryCategory: category } = line;
    const prompt: ProactivePrompt = { ...emission(now, kind), origin: 'companion', ...line };
    const localDate = dateOf(now, this.#given);
    this.#said.set(prompt.id, { line, expiresAt: prompt.expiresAt, localDate, feedback: null });
    this.#say(prompt, { moment, kind, category });
  }

  #selectCheckIn(language: Language): RoutineSelection | undefined {
    const { moment, at } = this.#slot;
    if (this.#checkIns) return this.#checkIns.select(moment, language, at);
    return {
      contentId: `legacy-static-${moment}`,
      packId: 'legacy-static-emergency',
      source: 'compiled-fallback',
      moment,
      reminderType: 'short_rest',
      text: legacyRoutineText(moment, at, language),
    };
  }

  #say(prompt: ProactivePrompt, details: Record<string, unknown>): void {
    const { push, log, clock } = this.#given;
    this.#current = prompt;
    push(prompt);
    const { origin } = prompt;
    log.logInfo('proactivePrompt.emitted', { origin, ...details, userIdleMs: clock.now() - this.#idleSince });
  }

  #isOver({ expiresAt }: { expiresAt: string }): boolean {
    return Date.parse(expiresAt) <= this.#given.clock.now();
  }

  #pruneExpiredFeedback(): void {
    for (const [id, said] of this.#said) if (this.#isOver(said)) this.#said.delete(id);
  }
}

function emission(now: number, kind: ProactivePrompt['kind']) {
  const lifetimeMs = kind === 'ambient_line' ? ambientLineLifetimeMs : conversationSeedLifetimeMs;
  return {
    id: randomUUID(),
    emittedAt: new Date(now).toISOString(),
    expiresAt: new Date(now + lifetimeMs).toISOString(),
  };
}

/** Used when no pack of check-ins could be loaded. */
function legacyRoutineText(moment: ProactiveMoment, slot: number, language: Language): string {
  const { messages } = routineSceneFor(moment, language);
  return messages[Math.floor(slot / proactiveSlotMs) % messages.length]!;
}

/*
 * Runs the small pet of a web page as one state object fed from two sides. A poll each second
 * brings the agent's status, from which fresh news is taken; touches and buttons put a short local
 * answer in front of it, and buttons may also send an action to the observer. Presence reports go
 * out when something relevant changes and otherwise at a fixed interval. Nothing is polled or
 * reported until start is called, and the function it returns ends the timers and listeners.
 */
import type { Clock } from '../../../shared/clock.ts';
import {
  bridgeEndpoint,
  type DshUiActionRequest,
  type DshUiActionResult,
  type DshWebPetPresence,
  presenceIntervalMs,
  uiCapabilityHeader,
  webPetProtocolVersion,
} from '../../../shared/dshBridge.ts';
import type { Off } from '../../../shared/emitter.ts';
import { asRecord } from '../../../shared/json.ts';
import type { Language, PetAction } from '../../../shared/values.ts';
import { Live } from '../kit/live.ts';
import type { Scene } from './film.ts';
import {
  canAct,
  initialStatus,
  isFresh,
  nativePetOf,
  type OverlayStatus,
  petIdOf,
  semanticActivityOf,
  type Transition,
  transitionOf,
} from './overlayStatus.ts';
import { type Memory, type Preferences, readPreferences, storePreferences } from './preferences.ts';
import { localActionResponses, PhraseBags, type Response, responseTo } from './responses.ts';
import type { PetTexts } from './texts.ts';

const statusIntervalMs = 1000;
const requestTimeoutMs = 5000;
/**
 * Longer than the spacing below, so a second answer can begin while the first still shows; #answer
 * therefore has to end the old timer itself.
 */
const answerForMs = 900;
const answerSpacingMs = 800;
const busyForMs = 1000;

/**
 * The keys of PetTexts whose value is a plain string, which leaves out nested entries such as the
 * phrases.
 */
type FeedbackText = { [Key in keyof PetTexts]: PetTexts[Key] extends string ? Key : never }[keyof PetTexts];

/**
 * Keyed by unknown so that the unchecked reason of a reply can be looked up directly, while
 * satisfies still holds each listed reason to the declared ones.
 */
const refusals = new Map<unknown, FeedbackText>([
  ['VANTREL_UNAVAILABLE', 'unavailable'],
  ['TAB_STALE', 'staleTab'],
  ['RATE_LIMITED', 'rateLimited'],
] satisfies [Extract<DshUiActionResult, { accepted: false }>['reason'], FeedbackText][]);

/** The sessions that the page lists, and the one that it shows. */
export type PageSessions = Pick<DshWebPetPresence, 'foregroundSessionId' | 'sessionSignals'>;

export interface SmallPetState extends Preferences {
  status: OverlayStatus;
  /** The agent's last change, while it is fresh. */
  news: Transition | undefined;
  answer: (Transition & { phrase: string }) | undefined;
  isOpen: boolean;
  isBusy: boolean;
  feedback: { text: FeedbackText; isError: boolean } | undefined;
}

export interface SmallPetGiven {
  clock: Clock;
  fetch: typeof fetch;
  memory: Memory;
  random: () => number;
  newId: () => string;
  language: () => Language;
  isPageVisible: () => boolean;
  hasFocus: () => boolean;
  onVisibility: (listener: () => void) => Off;
  /** The user returns to the page or presses somewhere in it. */
  onInteraction: (listener: () => void) => Off;
}

/** Polls the observer for the agent's state, reports the page to it, and answers touches and buttons. */
export class SmallPet extends Live<SmallPetState> {
  readonly #given: SmallPetGiven;
  readonly #tabId: string;
  readonly #phrases: PhraseBags;
  #sessions: PageSessions = { foregroundSessionId: null, sessionSignals: [] };
  #interactionAt: number;
  /**
   * Counted so that each interaction makes the compared report differ from the last one and is
   * thus sent at once.
   */
  #interactions = 0;
  #isPolling = false;
  #isRunning = false;
  #lastStatus = '';
  #lastReport = '';
  #cancelNextReport: Off = () => {};
  /**
   * The accepted action whose acknowledgement a later poll has yet to bring. A newer accepted
   * action replaces it.
   */
  #pendingRequestId: string | undefined;
  #nextAnswerAt = 0;
  /** The news that was there when the answer began. Only newer ones end it. */
  #newsBefore: string | undefined;
  #endAnswer: Off = () => {};
  #endBusy: Off = () => {};

  constructor(given: SmallPetGiven) {
    super({
      ...readPreferences(given.memory),
      status: initialStatus,
      news: undefined,
      answer: undefined,
      isOpen: false,
      isBusy: false,
      feedback: undefined,
    });
    this.#given = given;
    // Made once per instance, so that presence reports and actions carry the same tab id.
    this.#tabId = given.newId();
    this.#phrases = new PhraseBags(given.random);
    // Stays 0 until the first interaction if the page has no focus at this point.
    this.#interactionAt = given.hasFocus() ? given.clock.now() : 0;
  }

  start(): Off {
    const { clock, onVisibility, onInteraction } = this.#given;
    this.#isRunning = true;
    const ends = [
      clock.every(statusIntervalMs, () => void this.#poll()),
      onVisibility(() => this.#report()),
      onInteraction(() => {
        this.#interactionAt = clock.now();
        this.#interactions += 1;
        this.#reportChanges();
      }),
    ];
    // The timer first fires after a full interval; this brings the first status without that wait.
    void this.#poll();
    return () => {
      this.#isRunning = false;
      for (const end of [...ends, this.#cancelNextReport, this.#endAnswer, this.#endBusy]) end();
      // Forgotten so that a later start reports again even if nothing has changed since.
      this.#lastReport = '';
    };
  }

  get scene(): Omit<Scene, 'isStill'> {
    const { status, news, answer, level } = this.state;
    // A local answer covers the news, and the news covers the general activity of the status. When
    // the answer ends, the scene falls back by itself.
    const transition = answer ?? news;
    const activity = transition?.phase ?? semanticActivityOf(status);
    return { activity, transition, isStrict: nativePetOf(status) !== undefined, level };
  }

  /** Whether the action buttons do anything. */
  get canPlay(): boolean {
    const { localInteraction, crossActions, status } = this.state;
    return localInteraction || (crossActions && status.vantrelConnected === true && canAct(status));
  }

  showSessions(sessions: PageSessions): void {
    this.#sessions = sessions;
    this.#reportChanges();
  }

  toggle(): void {
    this.patch({ isOpen: !this.state.isOpen });
  }

  prefer(changes: Partial<Preferences>): void {
    storePreferences(this.#given.memory, changes);
    this.patch(changes);
    // Reads the state just patched: switching local interaction off also ends an answer that is
    // still showing.
    if (!this.state.localInteraction) this.#stopAnswer();
    this.#reportChanges();
  }

  touch(): void {
    this.#answer(responseTo(semanticActivityOf(this.state.status)));
  }

  async play(action: PetAction): Promise<void> {
    if (this.state.isBusy) return;
    // The local answer comes before any request, so the pet reacts without waiting for the
    // network. Its result also picks the feedback below: if the pet has answered, a missing
    // desktop is a note, otherwise it is an error.
    const hasAnswered = this.#answer(localActionResponses[action]);
    const { crossActions, status } = this.state;
    if (!crossActions) return hasAnswered ? this.#giveFeedback('localOnly') : undefined;
    if (status.vantrelConnected !== true) {
      return hasAnswered ? this.#giveFeedback('localDesktopUnavailable') : this.#giveFeedback('unavailable', true);
    }
    if (!canAct(status)) return hasAnswered ? this.#giveFeedback('localOnly') : this.#giveFeedback('upgrade', true);
    this.patch({ isBusy: true, feedback: undefined });
    try {
      await this.#sendAction(action);
    } catch {
      this.#giveFeedback('retry', true);
    }
    // Counted from the end of the request, so a request of 400 ms keeps the buttons busy for about
    // 1400 ms.
    this.#endBusy = this.#given.clock.after(busyForMs, () => this.patch({ isBusy: false }));
  }

  async #sendAction(action: PetAction): Promise<void> {
    const request: DshUiActionRequest = {
      schemaVersion: 1,
      action,
      tabId: this.#tabId,
      interactionAt: this.#interactionAt,
    };
    const response = await this.#post(request);
    // A reply that is no object becomes an empty one; accepted is then undefined and the user is
    // told to retry.
    const { accepted, requestId, reason } = asRecord(await response.json()) ?? {};
    if (!response.ok || accepted !== true || typeof requestId !== 'string') {
      return this.#giveFeedback(refusals.get(reason) ?? 'retry', true);
    }
    this.#pendingRequestId = requestId;
    this.#giveFeedback('sent');
  }

  #giveFeedback(text: FeedbackText, isError = false): void {
    this.patch({ feedback: { text, isError } });
  }

  // ------------------------------------------------------------------------- answering at once

  #answer({ phase, pool }: Response): boolean {
    const { clock, language } = this.#given;
    const now = clock.now();
    // With an answer at 10000 the next may start at 10800; a touch at 10500 changes nothing and
    // returns false.
    if (!this.state.localInteraction || now < this.#nextAnswerAt) return false;
    this.#nextAnswerAt = now + answerSpacingMs;
    // Remembered so that a poll which brings the same news again does not cut the new answer
    // short.
    this.#newsBefore = this.state.news?.id;
    const phrase = this.#phrases.next(language(), pool);
    const occurredAt = new Date(now).toISOString();
    // Cancels the previous answer's timer. With answers at 0 and 850 ms, the first timer would
    // otherwise remove the second answer after 50 ms.
    this.#endAnswer();
    this.patch({ answer: { id: `local-response-${now}`, phase, occurredAt, phrase } });
    this.#endAnswer = clock.after(answerForMs, () => this.#stopAnswer());
    return true;
  }

  #stopAnswer(): void {
    this.#endAnswer();
    if (this.state.answer) this.patch({ answer: undefined });
  }

  // ---------------------------------------------------------------------- polling the observer

  async #poll(): Promise<void> {
    // A request may take up to 5 seconds while the timer ticks each second; the ticks in between
    // are skipped, so replies cannot overtake each other.
    if (this.#isPolling) return;
    this.#isPolling = true;
    try {
      const signal = AbortSignal.timeout(requestTimeoutMs);
      const response = await this.#given.fetch(bridgeEndpoint, { cache: 'no-store', signal });
      const text = await response.text();
      const status: unknown = JSON.parse(text);
      // A reply that is not ok or does not name itself an observer leaves the last status
      // standing. A failed or timed-out request or broken JSON goes to the catch block and resets
      // the status.
      if (response.ok && asRecord(status)?.observer === true) this.#receive(text, status as OverlayStatus);
    } catch {
      this.#receive('', initialStatus);
    }
    this.#isPolling = false;
  }

  #receive(text: string, status: OverlayStatus): void {
    const transition = transitionOf(status);
    const news = transition && isFresh(transition, this.#given.clock.now()) ? transition : undefined;
    // The text alone is not enough: the same status can come again after its transition has
    // stopped being fresh, and then the news has to disappear.
    const isSame = text === this.#lastStatus && news?.id === this.state.news?.id;
    this.#lastStatus = text;
    if (!isSame) this.patch({ status, news });
    // These phases matter more than a running answer, but only if they arrived after it began.
    if (news && news.id !== this.#newsBefore && ['needs_input', 'failed', 'completed'].includes(news.phase)) {
      this.#stopAnswer();
    }
    // The acknowledgement arrives with the polled status, not with the reply to the action, so it
    // is matched by id and reported once.
    if (this.#pendingRequestId !== undefined && status.lastAcknowledgedActionId === this.#pendingRequestId) {
      this.#pendingRequestId = undefined;
      this.#giveFeedback('actionReceived');
    }
    this.#reportChanges();
  }

  // ----------------------------------------------------------------- reporting to the observer

  #reportChanges(): void {
    const { status, hidden } = this.state;
    const { uiCapability, webPetProtocolVersion: version } = status;
    // What makes a report due at once. The capability and version are included because #report
    // sends nothing without them; when they appear in a later status, the text differs and
    // reporting begins.
    const parts = [transitionOf(status)?.id, this.#interactions, hidden, petIdOf(status), this.#sessions];
    const report = JSON.stringify([...parts, uiCapability, version]);
    if (report === this.#lastReport) return;
    this.#lastReport = report;
    this.#report();
  }

  #report(): void {
    // Drops the scheduled report before anything else, so one sent out of turn restarts the
    // interval and no second chain of timers arises.
    this.#cancelNextReport();
    // A poll may end after the pet has left the page.
    if (!this.#isRunning) return;
    const { status, hidden } = this.state;
    if (typeof status.uiCapability !== 'string' || status.webPetProtocolVersion !== webPetProtocolVersion) return;
    // Scheduled before sending, so a failed request does not break the chain.
    this.#cancelNextReport = this.#given.clock.after(presenceIntervalMs, () => this.#report());
    const transition = transitionOf(status);
    const presence: DshWebPetPresence = {
      schemaVersion: 1,
      kind: 'web_pet_presence',
      petId: petIdOf(status),
      tabId: this.#tabId,
      interactionAt: this.#interactionAt,
      visibility: this.#given.isPageVisible() ? 'visible' : 'hidden',
      petVisible: !hidden,
      ...this.#sessions,
      acknowledgedTransitionIds: transition ? [transition.id] : [],
    };
    // A lost report is not repeated; the next one carries the full presence again.
    this.#post(presence).catch(() => {});
  }

  #post(body: object): Promise<globalThis.Response> {
    const headers = {
      'content-type': 'application/json; charset=utf-8',
      [uiCapabilityHeader]: String(this.state.status.uiCapability),
    };
    return this.#given.fetch(bridgeEndpoint, { method: 'POST', headers, body: JSON.stringify(body) });
  }
}

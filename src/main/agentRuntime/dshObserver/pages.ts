/*
 * Keeps the tabs that report themselves open and a queue of actions asked for from them, all in
 * memory. A presence report passes its session signals to the PhaseDirector, replaces the tab's
 * entry and, if that tab ranks first, acknowledges transitions. An action is accepted only from a
 * tab whose presence is recent, so `takePresence` has to come before `takeAction`. Accepted
 * actions wait until they are acknowledged by id or grow too old. No timer runs: old entries are
 * dropped when they are next looked at.
 */
import { randomUUID } from 'node:crypto';
import {
  actionsAtOnce,
  type DshPetActionRequest,
  type DshUiActionResult,
  isCount,
  isPetAction,
  type NativePetPhase,
  presenceLimitMs,
  sessionsAtOnce,
} from '../../../shared/dshBridge.ts';
import { asRecord } from '../../../shared/json.ts';
import type { PetAction } from '../../../shared/values.ts';
import type { PhaseDirector } from './phases.ts';
import { opaqueSessionId } from './reporter.ts';

const tabLimit = 16;
const actionLifeMs = 60_000;
const actionSpacingMs = 1000;
const acknowledgedAtOnce = 8;

interface Tab {
  id: string;
  saidAt: number;
  interactionAt: number;
  isVisible: boolean;
  showsPet: boolean;
  foregroundId: string | null;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const isTabId = (id: unknown): id is string => typeof id === 'string' && /^[A-Za-z0-9-]{8,80}$/.test(id);
/**
 * Hashes the id with the same function as the reporter, so a page's report and an event of one
 * session meet under one key in the PhaseDirector.
 */
const readSessionId = (id: unknown): string | null =>
  typeof id === 'string' && /^[A-Za-z0-9._:-]{1,200}$/.test(id) ? opaqueSessionId(id) : null;

/** The open pages with the small pet, and the actions that their user requests of the desktop pet. */
export class Pages {
  readonly #phases: PhaseDirector;
  readonly #now: () => number;
  readonly #tabs = new Map<string, Tab>();
  /**
   * In order of arrival. `at` serves only for expiry and is removed before a request is handed
   * out.
   */
  readonly #actions = new Map<string, DshPetActionRequest & { at: number }>();
  /**
   * The first action passes the spacing check because its distance to this is infinite.
   */
  #lastActionAt = Number.NEGATIVE_INFINITY;
  #lastAcknowledged: string | null = null;

  constructor(phases: PhaseDirector, now: () => number) {
    this.#phases = phases;
    this.#now = now;
  }

  get lastAcknowledgedActionId(): string | null {
    return this.#lastAcknowledged;
  }

  /** The one that the user looks at, or looked at last. */
  get active(): Tab | undefined {
    const now = this.#now();
    // The absolute difference also drops tabs whose time lies far ahead, as after the clock was
    // set back.
    for (const [id, { saidAt }] of this.#tabs) if (Math.abs(now - saidAt) >= presenceLimitMs) this.#tabs.delete(id);
    const [first] = [...this.#tabs.values()].sort(
      (a, b) => Number(b.isVisible) - Number(a.isVisible) || b.interactionAt - a.interactionAt || b.saidAt - a.saidAt,
    );
    return first;
  }

  /** Takes a page's report that it is open. False for an invalid one. */
  takePresence(presence: Record<string, unknown>, petId: string): boolean {
    const { tabId, interactionAt, visibility, petVisible } = presence;
    const isProper =
      presence.petId === petId &&
      isTabId(tabId) &&
      isCount(interactionAt) &&
      (visibility === 'visible' || visibility === 'hidden') &&
      typeof petVisible === 'boolean';
    if (!isProper) return false;
    const now = this.#now();
    this.#takeSessions(presence.sessionSignals, now);
    // Deleting first moves the tab to the end of the Map's order, which the limit below relies on.
    this.#tabs.delete(tabId);
    this.#tabs.set(tabId, {
      id: tabId,
      saidAt: now,
      interactionAt: Math.min(interactionAt, now),
      isVisible: visibility === 'visible',
      showsPet: petVisible,
      foregroundId: readSessionId(presence.foregroundSessionId),
    });
    // Drops the tabs that reported longest ago: of 17 keys `slice(0, -16)` yields the first, of 16
    // or fewer none.
    for (const oldest of [...this.#tabs.keys()].slice(0, -tabLimit)) this.#tabs.delete(oldest);
    if (this.active?.id === tabId) {
      const isShown = (id: unknown): id is string => typeof id === 'string' && /^[0-9a-f]{24}$/.test(id);
      // Filtering comes before the cut, so malformed ids do not use up the eight places.
      this.#phases.acknowledge(listOf(presence.acknowledgedTransitionIds).filter(isShown).slice(0, acknowledgedAtOnce));
    }
    return true;
  }

  /** Undefined for an invalid request. */
  takeAction(request: Record<string, unknown>): DshUiActionResult | undefined {
    const { schemaVersion, action, tabId, interactionAt } = request;
    if (schemaVersion !== 1 || !isPetAction(action)) return undefined;
    const now = this.#now();
    const tab = typeof tabId === 'string' ? this.#tabs.get(tabId) : undefined;
    // Happens even if the action is then refused, so the tab still moves up in the ranking.
    if (tab && isCount(interactionAt)) tab.interactionAt = Math.min(interactionAt, now);
    if (!tab || Math.abs(now - tab.saidAt) >= presenceLimitMs)
      return { schemaVersion: 1, accepted: false, reason: 'TAB_STALE' };
    // Expired actions must go first, or they would count towards `actionsAtOnce`.
    this.#dropOldActions();
    if (Math.abs(now - this.#lastActionAt) < actionSpacingMs || this.#actions.size >= actionsAtOnce) {
      return { schemaVersion: 1, accepted: false, reason: 'RATE_LIMITED' };
    }
    // Set only on acceptance, so refused attempts do not prolong the wait.
    this.#lastActionAt = now;
    return { schemaVersion: 1, accepted: true, requestId: this.#ask(action, now) };
  }

  get waitingActions(): DshPetActionRequest[] {
    this.#dropOldActions();
    return [...this.#actions.values()].map(({ at, ...request }) => request).slice(0, actionsAtOnce);
  }

  acknowledgeActions(requestIds: readonly string[]): void {
    // Unknown or repeated ids change nothing. Of several waiting ones, the last in the list is
    // remembered.
    for (const id of requestIds) if (this.#actions.delete(id)) this.#lastAcknowledged = id;
  }

  #ask(action: PetAction, now: number): string {
    const requestId = randomUUID();
    this.#actions.set(requestId, { requestId, action, requestedAt: new Date(now).toISOString(), at: now });
    return requestId;
  }

  #dropOldActions(): void {
    for (const [id, { at }] of this.#actions) if (this.#now() - at > actionLifeMs) this.#actions.delete(id);
  }

  #takeSessions(signals: unknown, now: number): void {
    for (const signal of listOf(signals).slice(0, sessionsAtOnce)) {
      const { sessionId, running, pending, completed, updatedAt } = asRecord(signal) ?? {};
      const id = readSessionId(sessionId);
      if (id === null || ![running, pending, completed].every((flag) => typeof flag === 'boolean')) continue;
      // Pending outranks running, and running outranks completed: a session with all three flags
      // set becomes 'needs_input'.
      const phase: NativePetPhase = pending ? 'needs_input' : running ? 'working' : completed ? 'completed' : 'idle';
      // Pages send 0 for an unknown time.
      this.#phases.hydrate(id, phase, isCount(updatedAt) && updatedAt > 0 ? Math.min(updatedAt, now) : now);
    }
  }
}

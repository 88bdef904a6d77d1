import type { AgentActivity } from '../../../../shared/agentRuntime.ts';
import type { Clock } from '../../../../shared/clock.ts';
import type { Off } from '../../../../shared/emitter.ts';
import { Live } from '../../kit/live.ts';
import {
  type AgentNoticeEvent,
  type AgentNoticeSource,
  type AgentRuntimeNotice,
  groupAgentRuntimeNotices,
  noticeSourceIdentity,
} from './agentNotices.ts';

/** Agents often report several changes in a row. Those within this time become one notice. */
const agentNoticeBatchMs = 400;
const maxAgentNotices = 8;

/** Notices that wait until the pet is free to tell them, the newest last. */
export class PendingNotices extends Live<readonly AgentRuntimeNotice[]> {
  readonly #clock: Clock;
  #batch: AgentNoticeEvent[] = [];
  #added = 0;
  #forgetBatch: Off = () => {};
  #forgetExpiry: Off = () => {};

  constructor(clock: Clock) {
    super([]);
    this.#clock = clock;
  }

  start(): Off {
    return () => this.clear();
  }

  add(events: readonly AgentNoticeEvent[]): void {
    if (!events.length) return;
    for (const event of events) {
      this.#added += 1;
      this.#batch.push({ ...event, eventKey: `${event.eventKey}:${this.#added}` });
    }
    this.#forgetBatch();
    this.#forgetBatch = this.#clock.after(agentNoticeBatchMs, () => {
      const groups = groupAgentRuntimeNotices(this.#batch, this.#clock.now());
      this.#batch = [];
      this.#keep([...this.state, ...groups].slice(-maxAgentNotices));
    });
  }

  /** Drops notices that are no longer true. "Done" stays true when the session ends. */
  dropOutdated(changes: ReadonlyMap<string, AgentActivity>): void {
    const isStillTrue = (source: AgentNoticeSource, told: AgentActivity) => {
      const activity = changes.get(noticeSourceIdentity(source));
      return activity === undefined || (activity === 'idle' && told === 'ready');
    };
    this.#batch = this.#batch.filter((event) => isStillTrue(event, event.activity));
    const notices = this.state.map((notice) => {
      const sources = notice.sources.filter((source) => isStillTrue(source, notice.activity));
      return sources.length < notice.sources.length ? { ...notice, sources } : notice;
    });
    if (notices.some((notice, index) => notice !== this.state[index])) {
      this.#keep(notices.filter(({ sources }) => sources.length > 0));
    }
  }

  remove(id: string): void {
    this.#keep(this.state.filter((notice) => notice.id !== id));
  }

  clear(): void {
    this.#forgetBatch();
    this.#batch = [];
    this.#keep([]);
  }

  #keep(notices: readonly AgentRuntimeNotice[]): void {
    this.#forgetExpiry();
    if (notices.length || this.state.length) this.become(notices);
    const [first] = notices;
    if (!first) return;
    const next = Math.min(...notices.map(({ businessExpiresAt }) => businessExpiresAt));
    this.#forgetExpiry = this.#clock.after(Math.max(0, next - this.#clock.now()), () =>
      this.#keep(this.state.filter(({ businessExpiresAt }) => businessExpiresAt > next)),
    );
  }
}

import type { PetTexts } from '../../../../shared/i18n/pet.ts';
import type { AgentStatusPresentation, AgentStatusSource } from '../bubbles/agentStatus.ts';
import type { BubbleLifecycle } from '../bubbles/bubbleLifecycle.ts';
import { type AgentNoticeSource, type AgentRuntimeNotice, defaultAgentSurface } from './agentNotices.ts';
import { AgentSessionAliases } from './agentSessionAliases.ts';
import type { PendingNotices } from './pendingNotices.ts';

/** Tells one notice after the other, whenever the pet has nothing else to say. */
export class NoticeTeller {
  readonly #notices: PendingNotices;
  readonly #bubbles: BubbleLifecycle;
  readonly #aliases = new AgentSessionAliases();
  #told: AgentRuntimeNotice | null = null;

  constructor(notices: PendingNotices, bubbles: BubbleLifecycle) {
    this.#notices = notices;
    this.#bubbles = bubbles;
  }

  tellNext(isInteractive: boolean): void {
    const told = this.#told;
    if (told) {
      this.#renew(told);
      if (this.#bubbles.shows(keyOf(told))) return;
      // Its bubble was closed, ran out or was replaced: in each case the user has seen it.
      this.#told = null;
      this.#notices.remove(told.id);
    }
    const [notice] = this.#notices.state;
    if (notice && isInteractive && !this.#bubbles.active) this.#tell(notice);
  }

  /** A call for the user names only the sessions that still wait, and ends with the last. "Done" stays for its time. */
  #renew(told: AgentRuntimeNotice): void {
    if (told.activity === 'ready') return;
    const notice = this.#notices.state.find(({ id }) => id === told.id);
    if (!notice) this.#bubbles.dismissActiveIfSource(keyOf(told));
    else if (notice !== told) this.#tell(notice);
  }

  #tell(notice: AgentRuntimeNotice): void {
    const { activity, sources, businessExpiresAt } = notice;
    const letters = sources.map((source) => this.#aliases.labelFor(source));
    this.#told = notice;
    this.#bubbles.show({
      sourceKey: keyOf(notice),
      kind: 'agentStatus',
      about: {
        text: (texts) => texts.agentRuntimeNotice(activity, sources.length),
        status: (texts) => presentationOf(notice, letters, texts),
      },
      businessExpiresAt,
    });
  }
}

const keyOf = ({ id }: AgentRuntimeNotice) => `agent-runtime-notice:${id}`;

function presentationOf(
  { activity, sources }: AgentRuntimeNotice,
  letters: readonly (string | null)[],
  texts: PetTexts,
): AgentStatusPresentation {
  return {
    tone: activity,
    sources: sources.map((source, index) => rowOf(source, letters[index] ?? null, texts)),
    statusLabel: texts.agentRuntimeStatusLabel(activity),
    groupLabel: sources.length > 1 ? texts.agentRuntimeGroupLabel(sources.length, letters.every(Boolean)) : null,
  };
}

function rowOf(
  { runtime, source, session }: AgentNoticeSource,
  letter: string | null,
  texts: PetTexts,
): AgentStatusSource {
  const { surface, surfaceConfidence: confidence } = source ?? {
    surface: defaultAgentSurface[runtime],
    surfaceConfidence: 'unknown',
  };
  return {
    id: source ? `${runtime}:${source.instanceId}:${session?.sessionId ?? 'instance'}` : `runtime:${runtime}`,
    runtime,
    surface,
    confidence,
    label: texts.agentRuntimeSourceLabel(surface, confidence),
    sessionLabel: letter && texts.agentRuntimeSessionLabel(letter),
  };
}

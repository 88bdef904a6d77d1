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
  #told: { id: string; sourceKey: string } | null = null;

  constructor(notices: PendingNotices, bubbles: BubbleLifecycle) {
    this.#notices = notices;
    this.#bubbles = bubbles;
  }

  tellNext(isInteractive: boolean): void {
    const told = this.#told;
    if (told) {
      // It has left the list when its session has gone on, for instance since the user has answered.
      if (!this.#notices.state.some(({ id }) => id === told.id)) this.#bubbles.dismissActiveIfSource(told.sourceKey);
      if (this.#bubbles.shows(told.sourceKey)) return;
      // Its bubble was closed, ran out or was replaced: in each case the user has seen it.
      this.#told = null;
      this.#notices.remove(told.id);
    }
    const [notice] = this.#notices.state;
    if (!notice || !isInteractive || this.#bubbles.active) return;
    const { id, activity, sources, businessExpiresAt } = notice;
    const letters = sources.map((source) => this.#aliases.labelFor(source));
    this.#told = { id, sourceKey: `agent-runtime-notice:${id}` };
    this.#bubbles.show({
      sourceKey: this.#told.sourceKey,
      kind: 'agentStatus',
      about: {
        text: (texts) => texts.agentRuntimeNotice(activity, sources.length),
        status: (texts) => presentationOf(notice, letters, texts),
      },
      businessExpiresAt,
    });
  }
}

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

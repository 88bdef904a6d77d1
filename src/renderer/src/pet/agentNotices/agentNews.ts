import type { AgentActivity, AgentRuntimeOverview } from '../../../../shared/agentRuntime.ts';
import type { ApplicationRuntimeOverview } from '../../../../shared/applicationRuntime.ts';
import type { PetApi } from '../../../../shared/channels/pages.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { PetTexts } from '../../../../shared/i18n/pet.ts';
import type { PetAction } from '../../../../shared/values.ts';
import { MainValue } from '../../kit/mainValue.ts';
import type { BubblePresentation } from '../bubbles/bubbleKinds.tsx';
import { type AgentNoticeEvent, activityChanges, diffAgentRuntimeOverview } from './agentNotices.ts';

const activityReactions = {
  running: 'agent-running',
  ready: 'agent-ready',
  blocked: 'agent-blocked',
  needs_input: 'agent-needs-input',
  idle: null,
} as const satisfies Record<AgentActivity, string | null>;

const petActionReactions = {
  greet: 'agent-action-greet',
  start_work: 'agent-action-start-work',
  celebrate: 'agent-action-celebrate',
  check_in: 'agent-action-check-in',
  rest: 'agent-action-rest',
} as const satisfies Record<PetAction, string>;

type ReactionKind = NonNullable<(typeof activityReactions)[AgentActivity]> | (typeof petActionReactions)[PetAction];

interface AgentNewsGiven {
  api: Pick<
    PetApi,
    | 'getAgentRuntimeOverview'
    | 'onAgentRuntimeOverview'
    | 'getApplicationRuntimeOverview'
    | 'onApplicationRuntimeOverview'
  >;
  /** False at an edge of the screen, where the pet keeps quiet. */
  isFree(): boolean;
  react(event: { kind: ReactionKind; key: string }): void;
  show(presentation: BubblePresentation): void;
  note(events: readonly AgentNoticeEvent[]): void;
  /** Drops waiting notices about these sources that are no longer true. */
  dropOutdated(changes: ReadonlyMap<string, AgentActivity>): void;
}

/** Turns the news of the user's agents and applications into reactions, bubbles and notices of the pet. */
export class AgentNews {
  readonly #given: AgentNewsGiven;
  #overview: AgentRuntimeOverview | null = null;
  #lastActivityKey: string | null = null;
  #lastPreview: string | null = null;
  #lastPetAction: string | null = null;
  #lastApplicationEvent: string | null = null;
  #reactions = 0;

  constructor(given: AgentNewsGiven) {
    this.#given = given;
  }

  start(): Off {
    const { api } = this.#given;
    const agents = new MainValue({ ask: api.getAgentRuntimeOverview, listen: api.onAgentRuntimeOverview });
    const applications = new MainValue({
      ask: api.getApplicationRuntimeOverview,
      listen: api.onApplicationRuntimeOverview,
    });
    return together(
      agents.follow((overview) => this.hearAgents(overview)),
      applications.follow((overview) => this.hearApplications(overview)),
    );
  }

  hearAgents(overview: AgentRuntimeOverview): void {
    const before = this.#overview;
    this.#overview = overview;
    this.#given.dropOutdated(activityChanges(before, overview));
    if (this.#given.isFree()) this.#given.note(diffAgentRuntimeOverview(before, overview));
    this.#answerPetAction(overview);
    this.#reactTo(overview);
  }

  hearApplications({ activitySignal }: ApplicationRuntimeOverview): void {
    if (!activitySignal) return;
    const { eventId, application, activity } = activitySignal;
    const before = this.#lastApplicationEvent;
    this.#lastApplicationEvent = eventId;
    if (before !== null && before !== eventId) this.#react(activity, `application:${application}:${eventId}`);
  }

  #answerPetAction({ petActionSignal }: AgentRuntimeOverview): void {
    if (!petActionSignal || petActionSignal.eventId === this.#lastPetAction) return;
    const { eventId, action } = petActionSignal;
    this.#lastPetAction = eventId;
    if (!this.#given.isFree()) return;
    this.#given.react({ kind: petActionReactions[action], key: eventId });
    this.#given.show({
      sourceKey: `agent-pet-action:${eventId}`,
      kind: 'agentStatus',
      about: { text: (texts) => texts.agentPetActionReply(action), status: petActionStatus },
    });
  }

  #reactTo({ previewSignal, activitySignal, globalActivity }: AgentRuntimeOverview): void {
    if (previewSignal) {
      // The last real activity stays remembered, so that it is not repeated after the preview.
      const isNew = previewSignal.eventId !== this.#lastPreview;
      this.#lastPreview = previewSignal.eventId;
      if (isNew) this.#reactOnce(previewSignal.activity);
      return;
    }
    const activity = activitySignal?.activity ?? globalActivity;
    const key = activitySignal?.eventId ?? `runtime:${activity}`;
    const before = this.#lastActivityKey;
    this.#lastActivityKey = key;
    if (key !== before && (before !== null || activitySignal)) this.#reactOnce(activity);
  }

  #reactOnce(activity: AgentActivity): void {
    this.#reactions += 1;
    this.#react(activity, String(this.#reactions));
  }

  #react(activity: AgentActivity, key: string): void {
    const kind = activityReactions[activity];
    if (kind && this.#given.isFree()) this.#given.react({ kind, key });
  }
}

const petActionStatus = (texts: PetTexts) => ({
  tone: 'action' as const,
  sources: [
    {
      id: 'dsh-web-action',
      runtime: 'dsh' as const,
      surface: 'dsh_web' as const,
      confidence: 'verified' as const,
      label: texts.agentRuntimeSourceLabel('dsh_web', 'verified'),
      sessionLabel: null,
    },
  ],
  statusLabel: texts.agentPetActionStatus,
  groupLabel: null,
});

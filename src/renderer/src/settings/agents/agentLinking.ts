/*
 * Holds main's latest overview of the agent runtimes and sends the actions of their cards over the
 * bridge. An action goes from act or open through #run to the card of its runtime, and the
 * overview in the answer replaces the held one, also when the action failed. A refresh runs on
 * scan instead of a card, yet reports its failure on the cards. When bridge calls are missing,
 * #run asks for a reload and calls nothing.
 */
import type { AgentActionResult, AgentRuntimeOverview } from '../../../../shared/agentRuntime.ts';
import type { SettingsApi } from '../../../../shared/channels/pages.ts';
import { type AgentRuntimeId, type AgentSourceId, agentRuntimeIds } from '../../../../shared/values.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { CardActions } from '../management/cardActions.ts';
import type { AgentRuntimeAction } from './agentOffers.ts';

/**
 * The literal names that as const keeps are what Api is built from; satisfies turns an action
 * without a bridge method into a compile error.
 */
const methods = {
  install: 'installAgentRuntime',
  update: 'updateAgentRuntime',
  resume: 'resumeAgentRuntime',
  pause: 'pauseAgentRuntime',
  uninstall: 'uninstallAgentRuntime',
  selfTest: 'selfTestAgentRuntime',
  preview: 'previewAgentRuntimePet',
} as const satisfies Record<AgentRuntimeAction, keyof SettingsApi>;

/**
 * The two overview calls are not listed, so hasAgentRuntimeBridge does not test for them.
 */
const needed = [...Object.values(methods), 'refreshAgentRuntimeDiscovery', 'openAgentRuntime'] as const;

type Api = Pick<SettingsApi, (typeof needed)[number] | 'getAgentRuntimeOverview' | 'onAgentRuntimeOverview'>;

/** False when main is newer than this window (it was open during an update), and calls are missing. */
export const hasAgentRuntimeBridge = (api: Partial<Api>): boolean =>
  needed.every((name) => typeof api[name] === 'function');

type Notice = 'successSelfTest' | 'successPreview' | 'reloadVantrel';
/**
 * An action without an entry, such as install, ends with no notice when it succeeds.
 */
const successes: Partial<Record<AgentRuntimeAction, Notice>> = {
  selfTest: 'successSelfTest',
  preview: 'successPreview',
};

export type AgentCardActions = CardActions<AgentRuntimeAction | 'open', Notice>;

/** Main's overview of the coding agents, and the actions on their cards. */
export class AgentLinking extends MainValue<AgentRuntimeOverview> {
  readonly isComplete: boolean;
  readonly cards = Object.fromEntries(agentRuntimeIds.map((runtime) => [runtime, new CardActions()])) as Record<
    AgentRuntimeId,
    AgentCardActions
  >;
  readonly scan = new CardActions<'scan', never>();
  readonly #api: Api;

  constructor(api: Api) {
    super({ ask: api.getAgentRuntimeOverview, listen: api.onAgentRuntimeOverview });
    this.#api = api;
    this.isComplete = hasAgentRuntimeBridge(api);
  }

  readonly refresh = (): Promise<void> =>
    this.scan.run('scan', async () => {
      // A rejected call becomes null, so the held overview stays and each card says failed.
      const overview = await this.#api.refreshAgentRuntimeDiscovery().catch(() => null);
      if (overview) this.take(overview);
      else for (const card of Object.values(this.cards)) card.say('failed');
      return null;
    });

  act(runtime: AgentRuntimeId, action: AgentRuntimeAction): Promise<void> {
    return this.#run(runtime, action, () => this.#api[methods[action]](runtime), successes[action] ?? null);
  }

  open(runtime: AgentRuntimeId, target: AgentSourceId): Promise<void> {
    // Read before the run starts: a successful open hands the same notice back, so a card that
    // said successSelfTest still does.
    const { notice } = this.cards[runtime].state;
    return this.#run(runtime, 'open', () => this.#api.openAgentRuntime(target), notice, notice);
  }

  async #run(
    runtime: AgentRuntimeId,
    action: AgentRuntimeAction | 'open',
    call: () => Promise<AgentActionResult>,
    success: Notice | 'failed' | null,
    meanwhile: Notice | 'failed' | null = null,
  ): Promise<void> {
    const card = this.cards[runtime];
    if (!this.isComplete) return card.say('reloadVantrel');
    await card.run(
      action,
      async () => {
        const { ok, overview } = await call();
        // Taken before ok decides the notice, because a failed action can also have changed the
        // state.
        this.take(overview);
        return ok ? success : 'failed';
      },
      meanwhile,
    );
  }
}

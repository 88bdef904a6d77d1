import type { AgentRuntimeOverview } from '../../../../shared/agentRuntime.ts';
import type { SettingsApi } from '../../../../shared/channels/pages.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { NativePetActionResult, NativePetErrorCode, NativePetOverview } from '../../../../shared/nativePets.ts';
import type { AgentSourceId, NativePetTarget } from '../../../../shared/values.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { CardActions } from '../management/cardActions.ts';

const needed = [
  'getNativePetOverview',
  'installAndActivateNativePet',
  'restoreNativePet',
  'confirmNativePetVisible',
  'revealNativePetPackage',
  'exportNativePetWebAsset',
  'installDshWebPet',
  'onAgentRuntimeOverview',
] as const satisfies readonly (keyof SettingsApi)[];

type Api = Pick<SettingsApi, (typeof needed)[number] | 'getAgentRuntimeOverview' | 'openAgentRuntime' | 'openExternal'>;

/** False when main is newer than this window (it was open during an update), and calls are missing. */
export const hasNativePetBridge = (api: Partial<Api>): boolean =>
  needed.every((name) => typeof api[name] === 'function');

type OpenedAgent = Extract<AgentSourceId, 'codex_app' | 'codex_cli' | 'dsh_web'>;

export type NativePetActionId =
  | 'choose-pet'
  | 'install'
  | 'restore'
  | 'reveal'
  | 'confirm-app'
  | 'confirm-cli'
  | 'confirm-web'
  | 'export-web'
  | 'open-web'
  | 'install-dsh-pet'
  | OpenedAgent;

const errorNotices = {
  UNSAFE_INSTALLATION: 'unsafe',
  RESOURCE_MISSING: 'resourceInvalid',
  RESOURCE_INVALID: 'resourceInvalid',
  NOT_READY: 'notReady',
  EXPORT_CANCELLED: null,
} as const satisfies Partial<Record<NativePetErrorCode, string | null>>;

type Notice =
  | NonNullable<(typeof errorNotices)[keyof typeof errorNotices]>
  | 'installSuccess'
  | 'restoreSuccess'
  | 'confirmSuccess'
  | 'exportSuccess'
  | 'dshInstallSuccess'
  | 'dshRestartRequired';

const confirmActions = {
  chatgpt_app: 'confirm-app',
  codex_cli: 'confirm-cli',
  chatgpt_web: 'confirm-web',
} as const satisfies Record<NativePetTarget, NativePetActionId>;

export type NativePetSectionId = 'pet' | 'local' | 'dsh' | 'web';
const sections: Readonly<Record<NativePetActionId, NativePetSectionId>> = {
  'choose-pet': 'pet',
  install: 'pet',
  restore: 'pet',
  reveal: 'pet',
  'confirm-app': 'local',
  'confirm-cli': 'local',
  codex_app: 'local',
  codex_cli: 'local',
  'install-dsh-pet': 'dsh',
  dsh_web: 'dsh',
  'export-web': 'web',
  'open-web': 'web',
  'confirm-web': 'web',
};

const webPetSettings = 'https://chatgpt.com/#settings/Personalization/Pet';

export interface NativePetsState {
  pets: NativePetOverview | null;
  agents: AgentRuntimeOverview | null;
  /** Steps done towards the pet in ChatGPT Web, 0 to 3. */
  webStep: number;
  /** The section of the last action, where its notice is shown. */
  section: NativePetSectionId;
}

export interface NativePetPartProps {
  natives: NativePets;
  pets: NativePetOverview;
}

type Actions = CardActions<NativePetActionId, Notice>;
type Work = Parameters<Actions['run']> extends [NativePetActionId, ...infer Rest] ? Rest : never;

/** Our pets in other programs, and the actions on them. */
export class NativePets extends Live<NativePetsState> {
  readonly actions: Actions = new CardActions();
  readonly #api: Api;
  readonly #pets: MainValue<NativePetOverview>;
  readonly #agents: MainValue<AgentRuntimeOverview>;

  constructor(api: Api) {
    super({ pets: null, agents: null, webStep: 0, section: 'pet' });
    this.#api = api;
    this.#pets = new MainValue({ ask: () => api.getNativePetOverview() });
    this.#agents = new MainValue({ ask: api.getAgentRuntimeOverview, listen: api.onAgentRuntimeOverview });
  }

  start(): Off {
    if (!hasNativePetBridge(this.#api)) return () => {};
    return together(
      this.#pets.follow((pets) => this.patch(this.state.pets ? { pets } : beginningWith(pets))),
      this.#agents.follow((agents) => this.patch({ agents })),
    );
  }

  readonly choose = (petId: string): Promise<void> =>
    this.#do('choose-pet', async () => {
      this.patch(beginningWith(await this.#api.getNativePetOverview(petId)));
      return null;
    });

  readonly install = (): Promise<void> => this.#run('install', this.#api.installAndActivateNativePet, 'installSuccess');
  readonly restore = (): Promise<void> => this.#run('restore', this.#api.restoreNativePet, 'restoreSuccess');
  readonly exportWeb = (): Promise<void> =>
    this.#run('export-web', this.#api.exportNativePetWebAsset, 'exportSuccess', 1);

  confirm(surface: NativePetTarget): Promise<void> {
    const call = (petId: string) => this.#api.confirmNativePetVisible(petId, surface);
    return this.#run(confirmActions[surface], call, 'confirmSuccess', surface === 'chatgpt_web' ? 3 : 0);
  }

  readonly reveal = (): Promise<void> =>
    this.#do('reveal', async () => {
      await this.#api.revealNativePetPackage(this.#petId);
      return null;
    });

  readonly openWeb = (): Promise<void> =>
    this.#do('open-web', async () => {
      await this.#api.openExternal(webPetSettings);
      this.#reach(2);
      return null;
    });

  open(target: OpenedAgent): Promise<void> {
    const { notice } = this.actions.state;
    return this.#do(target, async () => ((await this.#openAgent(target)) ? notice : 'failed'), notice);
  }

  /** A running server keeps serving the old pictures, so the user is asked to restart it. */
  readonly installDshPet = (): Promise<void> =>
    this.#do('install-dsh-pet', async () => {
      const wasOnline = this.agentTarget('dsh_web')?.instance === 'online';
      const { ok, overview } = await this.#api.installDshWebPet(this.#petId);
      this.#agents.take(overview);
      if (!ok || !(await this.#openAgent('dsh_web'))) return 'failed';
      return wasOnline ? 'dshRestartRequired' : 'dshInstallSuccess';
    });

  agentTarget(wanted: AgentSourceId) {
    return this.state.agents?.discovery.targets.find(({ target }) => target === wanted);
  }

  /** Installed, no matter whether its server runs. */
  get isDshPluginReady(): boolean {
    const { integration } = this.agentTarget('dsh_web') ?? {};
    return integration === 'active' || integration === 'installed' || integration === 'restart_required';
  }

  get #petId(): string {
    return this.state.pets?.selectedPetId ?? '';
  }

  async #openAgent(target: OpenedAgent): Promise<boolean> {
    const { ok, overview } = await this.#api.openAgentRuntime(target);
    this.#agents.take(overview);
    return ok;
  }

  #do(action: NativePetActionId, ...work: Work): Promise<void> {
    this.patch({ section: sections[action] });
    return this.actions.run(action, ...work);
  }

  #run(
    action: NativePetActionId,
    call: (petId: string) => Promise<NativePetActionResult>,
    success: Notice,
    webStep = 0,
  ): Promise<void> {
    return this.#do(action, async () => {
      const result = await call(this.#petId);
      this.#pets.take(result.overview);
      if (result.ok) {
        this.#reach(webStep);
        return success;
      }
      const { errorCode } = result;
      return errorCode in errorNotices ? errorNotices[errorCode as keyof typeof errorNotices] : 'failed';
    });
  }

  #reach(webStep: number): void {
    if (webStep > this.state.webStep) this.patch({ webStep });
  }
}

/** Starts the steps to ChatGPT Web over for a newly chosen pet, unless it was confirmed there before. */
const beginningWith = (pets: NativePetOverview) => ({
  pets,
  webStep: pets.surfaces.chatgpt_web.verification === 'verified' ? 3 : 0,
});

/*
 * Keeps main's overview of the linked applications and runs the actions of their cards. An action
 * and an application together give the name of a bridge method, and the overview in its answer is
 * taken before the outcome becomes a notice. A refresh is started from one card but brings the
 * overview of all applications.
 */
import {
  type ApplicationActionResult,
  type ApplicationRuntimeId,
  type ApplicationRuntimeOverview,
  applicationRuntimeIds,
} from '../../../../shared/applicationRuntime.ts';
import type { SettingsApi } from '../../../../shared/channels/pages.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { CardActions } from '../management/cardActions.ts';
import type { IntegrationActionId } from '../management/IntegrationActionSet.tsx';
import { causeTexts, type MendableCause } from './panelTexts.ts';

const names = {
  vscode: 'Vscode',
  jetbrains: 'Jetbrains',
  terminal: 'Terminal',
  browser: 'Browser',
  obsidian: 'Obsidian',
  blender: 'Blender',
  wps: 'Wps',
} as const satisfies Record<ApplicationRuntimeId, string>;

/**
 * Open is absent because its methods do not follow the pattern of the others; methodFor handles it
 * apart.
 */
const verbs = { install: 'install', update: 'update', 'self-test': 'selfTest', uninstall: 'uninstall' } as const;

/**
 * The English table doubles as the list of error codes that have an explanation of their own.
 */
const isMendable = (code: string): code is MendableCause => code in causeTexts.en;

/** The name of the bridge call for an action. */
function methodFor(application: ApplicationRuntimeId, action: IntegrationActionId) {
  // For example, wps with self-test gives selfTestWpsIntegration, and vscode with open gives
  // openVscode.
  if (action !== 'open') return `${verbs[action]}${names[application]}Integration` as const;
  return application === 'browser' ? 'openBrowserExtensions' : (`open${names[application]}` as const);
}

/**
 * The intersection drops built names that SettingsApi does not have, so a missing method is no
 * type error here; the test that counts 35 calls covers it.
 */
type Api = Pick<SettingsApi, ReturnType<typeof methodFor> & keyof SettingsApi> &
  Pick<
    SettingsApi,
    'getApplicationRuntimeOverview' | 'onApplicationRuntimeOverview' | 'refreshApplicationRuntimeDiscovery'
  >;

type Card = CardActions<IntegrationActionId | 'refresh', 'selfTestPassed' | MendableCause>;

/** Main's overview of the linked applications, and the actions on their cards. */
export class ApplicationLinking extends MainValue<ApplicationRuntimeOverview> {
  readonly cards = Object.fromEntries(applicationRuntimeIds.map((id) => [id, new CardActions()])) as Record<
    ApplicationRuntimeId,
    Card
  >;
  readonly #api: Api;

  constructor(api: Api) {
    super({ ask: api.getApplicationRuntimeOverview, listen: api.onApplicationRuntimeOverview });
    this.#api = api;
  }

  refresh(application: ApplicationRuntimeId): Promise<void> {
    return this.cards[application].run('refresh', async () => {
      this.take(await this.#api.refreshApplicationRuntimeDiscovery());
      return null;
    });
  }

  act(application: ApplicationRuntimeId, action: IntegrationActionId): Promise<void> {
    return this.cards[application].run(action, async () => {
      const call = this.#api[methodFor(application, action) as keyof Api] as () => Promise<ApplicationActionResult>;
      // Called without its object, so a bridge method must not depend on this.
      const answer = await call();
      this.take(answer.overview);
      // DISK_FULL passes through as the notice and is explained to the user, while OPEN_FAILED has
      // no text and becomes failed.
      if (!answer.ok) return isMendable(answer.errorCode) ? answer.errorCode : 'failed';
      return action === 'self-test' ? 'selfTestPassed' : null;
    });
  }
}

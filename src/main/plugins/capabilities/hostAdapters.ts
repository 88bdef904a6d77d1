/*
 * Connects the capability broker with the running application: it builds one adapter for each
 * feature family present, one for the coding agents and one for writing settings. Family requests
 * arrive with a target and a method and go through `call` to the feature, except for `setActive`,
 * which has a time limit of its own. Settings are found by target in a map built once, and their
 * payload is checked before the feature sees it.
 */
import { z } from 'zod';
import type { Clock } from '../../../shared/clock.ts';
import { isDshWebPetId } from '../../../shared/dshBridge.ts';
import { isPlainRecord } from '../../../shared/json.ts';
import type { AgentRuntimeId } from '../../../shared/values.ts';
import type { Log } from '../../base/log.ts';
import { familyOf, type PluginFeatureName, pluginFeatures, pluginOf } from '../../ports/families.ts';
import { ask, type Features } from '../../ports/handles.ts';
import { checksOf, readArguments } from '../../ports/requests.ts';
import type { Method, Operation } from '../../ports/row.ts';
import { operations } from '../../ports/table.ts';
import type { CapabilityAdapters } from './capabilityBroker.ts';
import type { FamilyAdapter } from './familyRequests.ts';

interface HostAdaptersGiven {
  /**
   * A feature may be absent. It then gets no family adapter, and switching it does nothing.
   */
  features: Features;
  /** The adapters of the coding agents. */
  agents: { readonly [Id in AgentRuntimeId]?: object };
  clock: Pick<Clock, 'after'>;
  log: Pick<Log, 'logError'>;
}

/** Less than the time that the plugin host gives a hook. */
const patienceMs = 1500;

/** Makes the services behind plugin requests: they call the features, their settings and the coding agents. */
export function hostAdapters({ features, agents, clock, log }: HostAdaptersGiven): CapabilityAdapters & {
  /**
   * Switches the feature of a plugin, or pauses its agent. `AgentRuntimeManager` connects agents again itself, and
   * applications have nothing to switch.
   */
  setActive(pluginId: string, active: boolean): Promise<void>;
} {
  const call = (name: PluginFeatureName, operation: string, given: readonly unknown[]) =>
    ask(name, features[name], operation, given);

  /** Waits no longer than `patienceMs`: the feature may be waiting for its user. Its later errors are logged. */
  const setActive = async (name: PluginFeatureName, active: boolean): Promise<void> => {
    // Separates two ways to report a failure. With a limit of 1500 ms, an error after 300 ms
    // rejects for the caller, while one after 2000 ms is logged, as the caller was already told
    // that all went well.
    let isLate = false;
    // The async wrapper turns an error thrown at once by the feature into a rejection, so it takes
    // the same path as a later one.
    const done = (async () => features[name]?.setActive(active))();
    done.catch((error) => {
      if (isLate) log.logError('plugins.featureFailed', error, { feature: name, active });
    });
    await new Promise<void>((resolve, reject) => {
      const stopWaiting = clock.after(patienceMs, () => {
        isLate = true;
        resolve();
      });
      // Stops the timer once the feature is done, so `isLate` is not set for a switch that ended
      // in time.
      done.then(() => resolve(), reject).finally(stopWaiting);
    });
  };

  const families = pluginFeatures.flatMap((name): [string, FamilyAdapter][] => {
    const { family, target } = pluginOf(name);
    if (!family || !features[name]) return [];
    const adapter: FamilyAdapter = async (asked, method, given) => {
      if (asked !== target) throw new Error(`unsupported ${familyOf(family).label} target`);
      if (method === 'setActive') return setActive(name, given[0] === true);
      return call(name, method, given);
    };
    return [[family, adapter]];
  });

  /** The settings that plugins can write, by target. */
  const settings = new Map<string, { checks: Record<string, z.ZodType>; write: (given: unknown[]) => unknown }>();
  for (const name of pluginFeatures) {
    const { family, target, settings: own } = pluginOf(name);
    const setting = Object.entries<Operation>(operations[name]).find(([, row]) => row.sets);
    if (own && setting) {
      const [operation, row] = setting;
      settings.set(own, { checks: checksOf(row), write: (given) => call(name, operation, given) });
    }
    // A plugin without a family has no requests for switching, so its feature is switched by
    // writing `{ active: true }` or `{ active: false }` to its target.
    if (!family) {
      settings.set(target, { checks: { active: z.boolean() }, write: ([active]) => setActive(name, active === true) });
    }
  }

  return {
    ...Object.fromEntries(families),

    async setActive(pluginId, active) {
      const name = pluginFeatures.find((name) => pluginOf(name).id === pluginId);
      if (name) return setActive(name, active);
      const agent = agents[pluginId.replace(/^agent\./, '') as AgentRuntimeId] as Record<string, Method> | undefined;
      // Activating an agent changes nothing here; pausing is skipped if the agent is absent or has
      // no `pause`.
      if (!active) await agent?.pause?.();
    },

    agentRuntime(target, method, given) {
      const id = target.replace(/^agent\./, '') as AgentRuntimeId;
      const agent = agents[id] as Record<string, Method> | undefined;
      if (!agent) throw new Error('unsupported Agent runtime target');
      // Pets can be installed only for `dsh`, and only those that `isDshWebPetId` accepts.
      if (method === 'installPet' && (id !== 'dsh' || !isDshWebPetId(given[0]))) {
        throw new Error('unsupported Agent runtime resource');
      }
      if (!agent[method]) throw new Error('Agent runtime probe unavailable');
      return agent[method](...given);
    },

    hostConfiguration: {
      write(target, payload) {
        const setting = settings.get(target);
        // An unknown target, a payload that is no plain record and fields that fail their checks
        // all end in the same error, before anything is written.
        const given = setting && isPlainRecord(payload) && readArguments(setting.checks, payload);
        if (given) return setting.write(given);
        const subject = target === pluginOf('desktopArchive').settings ? 'Desktop archive' : 'host';
        throw new Error(`unsupported ${subject} configuration`);
      },
    },
  };
}

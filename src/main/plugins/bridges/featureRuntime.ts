/*
 * Connects callers with a feature while its plugin is active and the feature runs. Activation
 * checks the manifest, cuts the earlier connection, switches the feature on and then attaches a
 * provider to the bridge. Through that provider a call goes either straight to the feature or, as
 * a request, to the host's capabilities. News takes the other way, from the feature to the
 * bridge's listeners. Ending the plugin disconnects callers first and then switches off what was
 * switched on here.
 */
import { type Off, together } from '../../../shared/emitter.ts';
import type { Log } from '../../base/log.ts';
import { familyOf, named, type PluginFeatureName, pluginOf } from '../../ports/families.ts';
import { ask } from '../../ports/handles.ts';
import { checksOf, exchangeFiles, holdArguments } from '../../ports/requests.ts';
import type { Method, Operation } from '../../ports/row.ts';
import { operations, type Port } from '../../ports/table.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { AnsweringRuntime } from './answeringRuntime.ts';
import type { FeatureBridge } from './featureBridge.ts';
import { assertReviewed } from './reviewed.ts';

type FamilyCall = (request: { target: string; operation: string }) => Promise<unknown>;
/** The calls to the host that a feature's plugin makes. */
export type FeatureCapabilities = Readonly<
  Record<ReturnType<typeof named<'invoke'>>, FamilyCall> & {
    /**
     * Serves two uses: `{ active }` switches a feature without a family, and operations with
     * `sets` write their settings.
     */
    writeHostConfiguration(target: string, payload: unknown): Promise<void>;
  }
>;
type Context = PluginRuntimeContext<FeatureCapabilities>;

interface FeatureRuntimeGiven<Name extends PluginFeatureName> {
  name: Name;
  bridge: FeatureBridge<Name>;
  /** Lends the plugin a file that the user has chosen. Returns the id of the grant. */
  grantFile(path: string, mode: 'read' | 'write', maxBytes: number): string;
  log: Pick<Log, 'logError'>;
  /** False when the plugin's own process switches the feature. */
  managesFeature?: boolean;
}

/** Runtime of a feature's plugin. It switches the feature on and off, and sends every call to it through the broker. */
export class ReviewedFeaturePluginRuntime<
  Name extends PluginFeatureName,
> extends AnsweringRuntime<FeatureCapabilities> {
  readonly #given: FeatureRuntimeGiven<Name>;
  /**
   * Set before the switch is awaited, so a start that failed or is still pending is also switched
   * off at the end. It stays false when `managesFeature` is false.
   */
  #hasSwitchedOn = false;

  constructor(given: FeatureRuntimeGiven<Name>) {
    super();
    this.#given = given;
  }

  override async activate(context: Context): Promise<void> {
    const { name, managesFeature = true } = this.#given;
    assertReviewed(context.manifest, pluginOf(name).id);
    // Callers must not reach the feature through the old connection while it is being switched.
    this.detach();
    if (managesFeature) await this.#switch(context.capabilities, true);
    // The host may have stopped waiting and ended the plugin.
    context.signal.throwIfAborted();
    // The base class calls `attach` here, so no caller is connected before the switch has
    // succeeded.
    super.activate(context);
  }

  /** Callers are connected only while the feature runs: it may still wait for a password or for another feature. */
  protected attach({ capabilities }: Context): Off {
    const { bridge } = this.#given;
    const { feature } = bridge;
    const provider = this.#provider(capabilities);
    let release: Off = () => {};
    // Releases before it connects again, so two `true` in a row never leave news forwarded twice.
    const follow = (isRunning: boolean) => {
      release();
      release = isRunning ? together(this.#forwardNews(), bridge.attach(provider)) : () => {};
    };
    const unfollow = feature.onRunningChanged?.(follow);
    // A feature that doesn't tell whether it runs counts as running.
    follow(feature.isRunning ?? true);
    // Stops following first, so that a later change can't connect callers again.
    return () => {
      unfollow?.();
      release();
    };
  }

  override async deactivate({ capabilities }: Context): Promise<void> {
    this.detach();
    // The switch clears the flag, so a `dispose` after a `deactivate` doesn't switch off twice.
    if (this.#hasSwitchedOn) await this.#switch(capabilities, false);
  }

  /**
   * The base class would only detach. A plugin disposed of without being deactivated must also
   * switch its feature off.
   */
  override dispose(context: Context): Promise<void> {
    return this.deactivate(context);
  }

  async #switch(capabilities: FeatureCapabilities, active: boolean): Promise<void> {
    const { name, bridge } = this.#given;
    const { family, target } = pluginOf(name);
    this.#hasSwitchedOn = active;
    // There are three ways: no family writes the host configuration, a family without `switching`
    // calls the feature directly, and the others get a request to activate or deactivate.
    if (!family) await capabilities.writeHostConfiguration(target, { active });
    else if (!familyOf(family).switching) await bridge.feature.setActive(active);
    else await capabilities[named('invoke', family)]({ target, operation: active ? 'activate' : 'deactivate' });
  }

  #forwardNews(): Off {
    const { name, bridge, log } = this.#given;
    const heard = Object.entries<Operation>(operations[name]).filter(([, row]) => row.hears);
    return together(
      ...heard.map(([operation]) => {
        const tell = (news: unknown) => {
          // `publish` may throw after it has sent the valid part. The error is logged here, so it
          // doesn't travel back into the feature that told the news.
          try {
            bridge.publish(operation, news);
          } catch (error) {
            log.logError('plugins.newsRefused', error, { feature: name, operation });
          }
        };
        return ask(name, bridge.feature, operation, [tell]) as Off;
      }),
    );
  }

  /** Turns the operations of the feature into requests of its plugin. */
  #provider(capabilities: FeatureCapabilities): Partial<Port<Name>> {
    // Operations marked `atOnce`, and those that neither ask nor set, skip the host. On attaching,
    // the bridge puts its own methods over those for `push` and `always`.
    const { name, bridge } = this.#given;
    const methods = Object.entries<Operation>(operations[name]).map(([operation, row]) => [
      operation,
      row.atOnce || (!row.asks && !row.sets)
        ? (...given: unknown[]) => ask(name, bridge.feature, operation, given)
        : this.#requestFor(row, capabilities),
    ]);
    return Object.fromEntries(methods);
  }

  #requestFor(row: Operation, capabilities: FeatureCapabilities): Method {
    const { name, grantFile } = this.#given;
    const { family, target, settings } = pluginOf(name);
    const checks = checksOf(row);
    const { lends } = row;
    return async (...given) => {
      // Runs inside the async function, so whatever it throws reaches the caller as a rejected
      // promise.
      const held = holdArguments(row, checks, given);
      if (row.sets) return capabilities.writeHostConfiguration(settings!, held);
      const request = lends
        ? exchangeFiles(held, lends.path, lends.grant, (path) => grantFile(path, lends.mode, lends.maxBytes))
        : held;
      // The fixed fields come last, so an argument named `target` or `operation` can't redirect
      // the request.
      const answer = await capabilities[named('invoke', family!)]({ ...request, target, operation: row.asks! });
      return row.answers ? answer : undefined;
    };
  }
}

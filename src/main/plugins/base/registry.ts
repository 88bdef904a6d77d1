/*
 * Turns a set of manifests into a fixed start order and a table of who provides which capability.
 * Manifests are parsed and collected first; resolve then sorts them by id, marks those that do not
 * fit the host, checks that the rest find what they need, and orders them. A problem that would
 * leave the set unable to work throws and gives no partial result. An optional plugin that does
 * not fit is merely listed with its reason.
 */
import { z } from 'zod';
import { deepFreeze } from '../../../shared/json.ts';
import { builtinPluginManifests } from './builtinManifests.ts';
import {
  type PluginManifest,
  type PluginPlatform,
  parsePluginManifest,
  pluginApiVersion,
  pluginPlatforms,
} from './manifest.ts';
import { PluginError } from './pluginError.ts';
import { isSemver, isVersionInRange } from './semver.ts';

/** Which plugins may run here, and in which order they start. */

type PluginRegistryCode =
  | 'INVALID_HOST_VERSION'
  | 'UNSUPPORTED_HOST_PLATFORM'
  | 'INVALID_MANIFEST'
  | 'DUPLICATE_ID'
  | 'REQUIRED_PLUGIN_INCOMPATIBLE'
  | 'MISSING_DEPENDENCY'
  | 'MISSING_CAPABILITY'
  | 'DEPENDENCY_CYCLE';

export class PluginRegistryError extends PluginError<PluginRegistryCode> {
  override readonly name = 'PluginRegistryError';
}

/**
 * The reason is null exactly when the state is "registered". A required plugin never appears here
 * as incompatible, since that case throws.
 */
export interface RegistryEntry {
  readonly manifest: PluginManifest;
  readonly state: 'registered' | 'incompatible';
  readonly compatibilityReason: 'platform' | 'app-version' | null;
}

export interface ResolvedPluginRegistry {
  readonly apiVersion: typeof pluginApiVersion;
  /** False for a run without plugins. */
  readonly enabled: boolean;
  /** The plugins that can run, in the order in which they start. They stop in reverse. */
  readonly orderedPluginIds: readonly string[];
  /**
   * Also holds the incompatible plugins, sorted by id, so it can be longer than the start order
   * and must not be used in its place.
   */
  readonly plugins: readonly RegistryEntry[];
  /** Ids of the plugins that provide each capability. */
  readonly capabilities: Readonly<Record<string, readonly string[]>>;
}

const switchedOff: ResolvedPluginRegistry = deepFreeze({
  apiVersion: pluginApiVersion,
  enabled: false,
  orderedPluginIds: [],
  plugins: [],
  capabilities: {},
});

export class PluginRegistry {
  readonly #manifests = new Map<string, PluginManifest>();
  readonly #appVersion: string;
  readonly #platform: PluginPlatform;

  /**
   * Both values are checked here, so the later comparisons can rely on a semantic version and a
   * known platform.
   */
  constructor({ appVersion, platform }: { appVersion: string; platform: string }) {
    if (!isSemver(appVersion)) {
      throw new PluginRegistryError('INVALID_HOST_VERSION', null, `宿主应用版本不是语义版本：${appVersion}`);
    }
    const supported = pluginPlatforms.find((one) => one === platform);
    if (!supported) {
      throw new PluginRegistryError('UNSUPPORTED_HOST_PLATFORM', null, `宿主平台不受支持：${platform}`);
    }
    this.#appVersion = appVersion;
    this.#platform = supported;
  }

  register(manifest: unknown): void {
    const parsed = parse(manifest);
    // The first manifest stays in place when a second one with its id is refused.
    if (this.#manifests.has(parsed.id)) {
      throw new PluginRegistryError('DUPLICATE_ID', parsed.id, `重复插件 ID：${parsed.id}`);
    }
    this.#manifests.set(parsed.id, parsed);
  }

  /**
   * Stops at the first manifest that is refused; those before it remain registered.
   */
  registerAll(manifests: Iterable<unknown>): void {
    for (const manifest of manifests) this.register(manifest);
  }

  resolve(): ResolvedPluginRegistry {
    // Sorting by id makes the result independent of the order of registration. The providers and
    // the start order below both rely on it.
    const plugins = [...this.#manifests.keys()].sort().map((id) => this.#entryOf(this.#manifests.get(id)!));
    const running = plugins.filter(({ state }) => state === 'registered').map(({ manifest }) => manifest);
    // Holds only plugins that can run, so a required dependency that is present but incompatible
    // counts as missing.
    const ids = new Set(running.map(({ id }) => id));
    for (const { id, dependencies } of running) {
      const missing = dependencies.required.find((dependency) => !ids.has(dependency));
      if (missing) throw new PluginRegistryError('MISSING_DEPENDENCY', id, `${id} 缺少必需依赖：${missing}`);
    }
    // Incompatible plugins provide nothing, so a capability that only they offer is missing too.
    // Optional capabilities are not checked.
    const providers = providersOf(running);
    for (const { id, capabilities } of running) {
      const missing = capabilities.requires.find((capability) => !providers.has(capability));
      if (missing) throw new PluginRegistryError('MISSING_CAPABILITY', id, `${id} 缺少 capability：${missing}`);
    }
    return deepFreeze({
      apiVersion: pluginApiVersion,
      enabled: true,
      orderedPluginIds: startOrder(running, providers),
      plugins,
      capabilities: Object.fromEntries(providers),
    });
  }

  #entryOf(manifest: PluginManifest): RegistryEntry {
    const { id, platforms, appVersion, required } = manifest;
    const fits = isVersionInRange(this.#appVersion, appVersion);
    // When platform and version both fail, the platform is reported.
    const compatibilityReason = !platforms.includes(this.#platform) ? 'platform' : fits ? null : 'app-version';
    if (required && compatibilityReason) {
      const message = `必装插件不兼容：${id} (${compatibilityReason})`;
      throw new PluginRegistryError('REQUIRED_PLUGIN_INCOMPATIBLE', id, message);
    }
    return { manifest, state: compatibilityReason ? 'incompatible' : 'registered', compatibilityReason };
  }
}

function parse(manifest: unknown): PluginManifest {
  try {
    return parsePluginManifest(manifest);
  } catch (error) {
    // A ZodError can hold several issues, and all their messages are joined. The id is null
    // because a manifest that failed to parse has no id to rely on.
    const message = error instanceof z.ZodError ? error.issues.map((issue) => issue.message).join('; ') : String(error);
    throw new PluginRegistryError('INVALID_MANIFEST', null, message, error);
  }
}

/** Expects plugins sorted by id. The result is sorted by capability. */
function providersOf(plugins: readonly PluginManifest[]): Map<string, string[]> {
  const names = [...new Set(plugins.flatMap(({ capabilities }) => capabilities.provides))].sort();
  const provide = (name: string) => plugins.filter(({ capabilities }) => capabilities.provides.includes(name));
  return new Map(names.map((name) => [name, provide(name).map(({ id }) => id)]));
}

/** Whatever a plugin uses starts before it. Of those that could start next, the first by id does. */
function startOrder(plugins: readonly PluginManifest[], providers: ReadonlyMap<string, readonly string[]>): string[] {
  // Maps each plugin to those that it still waits for. The Map keeps the order of insertion, which
  // is the order by id.
  const waiting = new Map<string, Set<string>>(plugins.map(({ id }) => [id, new Set()]));
  for (const { id, dependencies, capabilities } of plugins) {
    const used = [...capabilities.requires, ...capabilities.optional].flatMap((name) => providers.get(name) ?? []);
    for (const other of [...dependencies.required, ...dependencies.optional, ...used]) {
      // Optional plugins that are absent or incompatible are skipped here; otherwise their users
      // would wait forever. Optional ones that are present count fully, so two plugins that
      // optionally depend on each other also form a cycle.
      if (waiting.has(other)) waiting.get(id)!.add(other);
    }
  }
  const order: string[] = [];
  while (waiting.size) {
    // The search begins again at the lowest id after each start, so a plugin that has just become
    // free can go ahead of others that were free before.
    const next = [...waiting.keys()].find((id) => !waiting.get(id)!.size);
    // Plugins remain, but each waits for another. The list can include some outside the cycle that
    // merely depend on it.
    if (!next) {
      const stuck = [...waiting.keys()];
      throw new PluginRegistryError('DEPENDENCY_CYCLE', stuck[0]!, `插件依赖存在循环，涉及：${stuck.join(', ')}`);
    }
    order.push(next);
    waiting.delete(next);
    for (const awaited of waiting.values()) awaited.delete(next);
  }
  return order;
}

export interface BuiltinRegistryOptions {
  /** Ids of the plugins that come as packages, not with the application. */
  remotePluginIds?: readonly string[];
}

export function createBuiltinPluginRegistry(
  appVersion: string,
  platform: string = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
  { remotePluginIds = [] }: BuiltinRegistryOptions = {},
): ResolvedPluginRegistry {
  // Comes before all checks, so a run without plugins works even with a version or platform that
  // would be refused. Only the exact text "0" switches the plugins off.
  if (environment.VANTREL_PLUGIN_REGISTRY_V0 === '0') return switchedOff;
  for (const remote of remotePluginIds) {
    const manifest = builtinPluginManifests.find(({ id }) => id === remote);
    // Only a known plugin that the user can do without may be left out of the application.
    if (!manifest || manifest.required || !manifest.disableable) {
      throw new Error(`不可将未知或必装插件迁移为远程分发：${remote}`);
    }
  }
  const registry = new PluginRegistry({ appVersion, platform });
  const independent = { bundled: false, updatePolicy: 'independent' };
  // The spread puts the two changed fields into a copy, so the shared manifests stay as they are
  // for the next call.
  registry.registerAll(
    builtinPluginManifests.map((manifest) =>
      remotePluginIds.includes(manifest.id) ? { ...manifest, ...independent } : manifest,
    ),
  );
  return registry.resolve();
}

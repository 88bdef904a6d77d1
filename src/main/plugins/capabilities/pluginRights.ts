/*
 * Keeps the account of what one plugin may do and refuses the rest. The permissions come from the
 * manifest and limit everything else: a target, an origin or a file can be granted only if the
 * plugin has declared the matching permission. Later calls look the grant up by target name,
 * origin or file id, and either go on or throw the error built by `refusal`. `revoke` empties the
 * grants but leaves the declared permissions, so after `restore` the grants must be made again.
 */
import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import type { PluginPermission } from '../../../shared/plugins.ts';
import { type FamilyName, families, familyOf, named } from '../../ports/families.ts';
import { dottedNamePattern } from '../base/dottedName.ts';
import type { PluginManifest } from '../base/manifest.ts';
import { type PluginCapabilityCode, PluginCapabilityError } from '../base/pluginError.ts';

/** What a plugin may do with one service of the host. */
export type HostTargetRight = 'writeConfiguration' | 'launchProcess' | `control${Capitalize<FamilyName>}`;
/**
 * A right that is absent counts the same as one that is false.
 */
export type HostTargetRights = { readonly [Right in HostTargetRight]?: boolean };

/** Permissions that the manifest must declare before the plugin can be given a right. */
const permissionsForRights: ReadonlyMap<HostTargetRight, readonly PluginPermission[]> = new Map([
  ['writeConfiguration', ['host-config.write']],
  ['launchProcess', ['process.launch']],
  ...(Object.keys(families) as FamilyName[]).map((name) => {
    // `granting` takes precedence when a family has it; otherwise the family's `needs` apply.
    const { granting, needs } = familyOf(name);
    return [named('control', name), granting ?? needs] as const;
  }),
]);

/**
 * The type and the check in `grantFile` both come from this list, so a new mode is added in one
 * place.
 */
const fileModes = ['read', 'write', 'read-write'] as const;
export type FileMode = (typeof fileModes)[number];

export interface FileGrant {
  readonly path: string;
  readonly mode: FileMode;
  readonly maxBytes: number;
}

/** What one plugin may do: what its manifest declares, and what it was granted since. */
export class PluginRights {
  readonly pluginId: string;
  readonly #permissions: readonly PluginPermission[];
  readonly #targets = new Map<string, Set<HostTargetRight>>();
  /**
   * Holds origins as `URL` gives them, without a default port: https with port 443 and https
   * without a port are the same entry.
   */
  readonly #origins = new Set<string>();
  readonly #files = new Map<string, FileGrant>();
  #isRevoked = false;

  constructor({ id, permissions }: PluginManifest) {
    this.pluginId = id;
    this.#permissions = permissions;
  }

  /**
   * Returns the error instead of throwing it, so that callers write `throw` themselves and
   * TypeScript sees that the path ends there.
   */
  refusal(code: PluginCapabilityCode, message: string): PluginCapabilityError {
    return new PluginCapabilityError(code, this.pluginId, message);
  }

  /** Removes all grants, and refuses every call until `restore`. */
  revoke(): void {
    this.#isRevoked = true;
    this.#targets.clear();
    this.#origins.clear();
    this.#files.clear();
  }

  /** Allows calls again. Earlier grants do not come back. */
  restore(): void {
    this.#isRevoked = false;
  }

  /**
   * The other methods do not look at the flag, so a caller must ask here before it uses them.
   */
  requireAvailable(): void {
    if (this.#isRevoked) throw this.refusal('BROKER_REVOKED', `插件 capability 已撤销：${this.pluginId}`);
  }

  require(permissions: readonly PluginPermission[]): void {
    // All of the permissions are needed, and the message names the first that is missing. An empty
    // list passes.
    const missing = permissions.find((permission) => !this.#permissions.includes(permission));
    if (missing) throw this.refusal('PERMISSION_DENIED', `插件未声明权限：${missing}`);
  }

  requireAnyOf(permissions: readonly PluginPermission[]): void {
    // One of the permissions is enough. An empty list is refused, in contrast to `require`.
    if (permissions.some((permission) => this.#permissions.includes(permission))) return;
    throw this.refusal('PERMISSION_DENIED', `插件未声明所需权限：${permissions.join(' 或 ')}`);
  }

  // ---------------------------------------------------------- services of the host

  grantTarget(target: string, rights: HostTargetRights): void {
    this.#requireTargetName(target);
    // Goes by the keys of the map, so a new kind of right needs an entry there or it is ignored
    // here.
    const granted = [...permissionsForRights.keys()].filter((right) => rights[right] === true);
    // Every permission is checked before anything is stored, so a refused grant leaves the earlier
    // rights as they were.
    for (const right of granted) this.require(permissionsForRights.get(right)!);
    if (granted.length === 0) throw this.refusal('INVALID_REQUEST', 'host target grant 不能为空');
    // Adds to earlier rights: a grant for `writeConfiguration` followed by one for `launchProcess`
    // leaves the target with both.
    this.#targets.set(target, new Set([...(this.#targets.get(target) ?? []), ...granted]));
  }

  requireTarget(target: string, right: HostTargetRight): void {
    this.#requireTargetName(target);
    if (!this.#targets.get(target)?.has(right)) throw this.refusal('TARGET_NOT_ALLOWED', 'host target 未授权');
  }

  #requireTargetName(target: string): void {
    if (!dottedNamePattern.test(target)) throw this.refusal('INVALID_REQUEST', 'host target 无效');
  }

  // ------------------------------------------------------------------------- network

  grantOrigin(url: string): void {
    this.require(['network.declared-origin']);
    // Path and query are dropped, so one grant covers every address of that origin.
    this.#origins.add(this.#originOf(url).origin);
  }

  /** Returns the address in its normal form. */
  requireOrigin(url: string, refusal: string): string {
    const { origin, href } = this.#originOf(url);
    if (!this.#origins.has(origin)) throw this.refusal('ORIGIN_NOT_ALLOWED', refusal);
    return href;
  }

  #originOf(text: string): URL {
    // `URL.parse` returns null for text that is no URL, so this case ends in the same refusal as a
    // wrong protocol.
    const url = URL.parse(text);
    // The protocol check also matters for the comparison of origins: schemes such as `data:` have
    // the origin 'null' and would all look alike.
    if (url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password) return url;
    throw this.refusal('INVALID_REQUEST', '网络 origin 无效');
  }

  // --------------------------------------------------------------------------- files

  /** Returns the id by which the plugin uses the file. */
  grantFile(path: string, mode: FileMode, maxBytes: number): string {
    this.#requireFilePermission();
    // Refuses NaN, fractions and zero as a limit, so the size comparisons made with `maxBytes` are
    // meaningful.
    if (!isAbsolute(path) || !fileModes.includes(mode) || !Number.isInteger(maxBytes) || maxBytes < 1) {
      throw this.refusal('INVALID_REQUEST', '文件 grant 参数无效');
    }
    // Each grant gets its own id. The same path granted twice gives two entries, each with its own
    // mode and limit.
    const id = randomUUID();
    this.#files.set(id, { path, mode, maxBytes });
    return id;
  }

  grantedFile(id: string, mode: 'read' | 'write'): FileGrant {
    const grant = this.#files.get(id);
    // An unknown id gives undefined, which equals neither mode, so it gets the same refusal as a
    // grant with the wrong mode.
    if (grant?.mode === mode || grant?.mode === 'read-write') return grant;
    throw this.refusal('RESOURCE_NOT_GRANTED', '文件 grant 不可用');
  }

  /** Does not use up the grant. */
  openFile(id: string, mode: 'read' | 'write'): FileGrant {
    this.#requireFilePermission();
    return this.grantedFile(id, mode);
  }

  /** A grant is good for one request. */
  consumeFile(id: string): void {
    this.#files.delete(id);
  }

  #requireFilePermission(): void {
    this.requireAnyOf(['filesystem.user-selected', 'desktop.files']);
  }
}

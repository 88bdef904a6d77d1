/** To be filled in before a release. A server without a host is never contacted. */

export interface ContentServer {
  host: string;
  keys: readonly { keyId: string; publicKeyPem: string }[];
}

/** Where newer packs of what the pet says come from, and who may sign them. */
export const contentServer: ContentServer = { host: '', keys: [] };

interface PluginSigningKey {
  publicKeyPem: string;
  /** Of the key as a SubjectPublicKeyInfo. */
  publicKeySha256: string;
}

export interface PluginServer {
  /**
   * A release that changes what a plugin may do needs a new host, since older releases refuse such a catalog as a
   * whole.
   */
  host: string;
  /** By key name. Add new keys and keep the old ones, or what those have signed is refused. */
  catalogSigningKeys: Readonly<Record<string, PluginSigningKey>>;
  packageSigningKeys: Readonly<Record<string, PluginSigningKey & { allowedPluginIds: readonly string[] }>>;
}

/** Where packed plugins come from, and who may sign them. `npm run pack` prints these lines. */
export const pluginServer: PluginServer = { host: '', catalogSigningKeys: {}, packageSigningKeys: {} };

/** Look here before a release. Where something is empty, that server is never asked. */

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
  /** A release that changes what a plugin may do needs another one: older ones refuse the new catalog as a whole. */
  host: string;
  /** By the names of the keys. A new one joins the old ones, or what they signed would no longer be believed. */
  catalogSigningKeys: Readonly<Record<string, PluginSigningKey>>;
  packageSigningKeys: Readonly<Record<string, PluginSigningKey & { allowedPluginIds: readonly string[] }>>;
}

/** Where packed plugins come from, and who may sign them. `npm run pack` prints these lines. */
export const pluginServer: PluginServer = { host: '', catalogSigningKeys: {}, packageSigningKeys: {} };

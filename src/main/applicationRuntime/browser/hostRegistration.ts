import { accessSync, constants } from 'node:fs';
import { isAbsolute } from 'node:path';
import { z } from 'zod';
import { quotePosixShellArgument } from '../../base/shellQuote.ts';
import { AdapterError } from '../adapterError.ts';
import { parseJsonAs } from '../integrationFiles.ts';
import { nativeMessagingHostName, pinnedBrowserExtensionOrigin } from './identity.ts';

const NativeHostManifestSchema = z.object({
  name: z.string(),
  description: z.string(),
  path: z.string(),
  type: z.literal('stdio'),
  allowed_origins: z.array(z.string()),
});
/** File that tells a browser which program an extension may start. */
export type NativeMessagingHostManifest = z.output<typeof NativeHostManifestSchema>;

export const readNativeHostManifest = (text: string): NativeMessagingHostManifest =>
  parseJsonAs(text, NativeHostManifestSchema, 'Browser native host manifest is invalid');

export function nativeHostManifest(path: string): string {
  const manifest: NativeMessagingHostManifest = {
    name: nativeMessagingHostName,
    description: 'Vantrel Pal metadata-only browser bridge',
    path,
    type: 'stdio',
    allowed_origins: [pinnedBrowserExtensionOrigin],
  };
  return `${JSON.stringify(manifest, null, 2)}\n`;
}

/** Whether the manifest serves our extension and no other. */
export const isOurManifest = ({ name, allowed_origins }: NativeMessagingHostManifest): boolean =>
  name === nativeMessagingHostName &&
  allowed_origins.length === 1 &&
  allowed_origins[0] === pinnedBrowserExtensionOrigin;

export interface NativeHostProgram {
  /** Program that browsers start for our extension. */
  nativeHostExecutablePath: string;
  /**
   * Folder that the executable needs as argument, when the pet runs from sources. Browsers then start a script of ours.
   */
  nativeHostAppPath?: string;
  /** Environment variables that the script sets. */
  nativeHostEnvironment?: Readonly<Record<string, string>>;
}

/** Text of the script, or null when browsers start the executable itself. Throws if that cannot be started. */
export function nativeHostLauncher(program: NativeHostProgram): string | null {
  const { nativeHostExecutablePath, nativeHostAppPath, nativeHostEnvironment = {} } = program;
  if (!isAbsolute(nativeHostExecutablePath)) throw new AdapterError('Browser native host executable is unavailable');
  accessSync(nativeHostExecutablePath, constants.X_OK);
  if (nativeHostAppPath === undefined) return null;
  if (!isAbsolute(nativeHostAppPath)) throw new AdapterError('Browser native host app path must be absolute');
  const variables = Object.entries(nativeHostEnvironment);
  if (!variables.every(([name, value]) => /^VANTREL_BROWSER_NATIVE_[A-Z_]+$/.test(name) && isAbsolute(value))) {
    throw new AdapterError('Browser native host environment is invalid');
  }
  const quote = quotePosixShellArgument;
  return [
    '#!/bin/sh',
    ...variables.map(([name, value]) => `export ${name}=${quote(value)}`),
    `exec ${quote(nativeHostExecutablePath)} ${quote(nativeHostAppPath)} "$@"`,
    '',
  ].join('\n');
}

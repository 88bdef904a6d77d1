import { z } from 'zod';
import { sha256Digest } from '../../../shared/schemas.ts';
import { AdapterError } from '../adapterError.ts';
import { parseJsonAs } from '../integrationFiles.ts';
import { type WpsFileDigests, wpsComponentFiles } from './component.ts';
import { wpsAppTypes } from './names.ts';

/** Content of the file from which the add-ins read their ids and versions. */
export interface WpsBridgeState {
  installationId: string;
  hostVersion: string;
  extensionVersion: string;
}

/** Record of what we have installed, so that nothing else is ever removed. */
export interface WpsOwnershipState {
  extensionVersion: string;
  /** Whether `publish.xml` existed before the first installation. */
  publishExistedBefore: boolean;
  fileDigests: WpsFileDigests;
}

const components = [...wpsAppTypes].sort();

const Bridge = z.strictObject({
  schemaVersion: z.literal(1),
  installationId: z.string().regex(/^[0-9a-f]{32}$/),
  hostVersion: z.string().regex(/^wps-[\w.-]{1,70}$/),
  extensionVersion: z.string(),
});
const Ownership = z.strictObject({
  schemaVersion: z.literal(1),
  extensionVersion: z.string().regex(/^\d+\.\d+\.\d+(?:-[A-Za-z\d.-]+)?$/),
  components: z.array(z.string()).refine((names) => names.toSorted().join() === components.join()),
  publishExistedBefore: z.boolean(),
  fileDigests: z.record(z.enum(wpsAppTypes), z.record(z.enum(wpsComponentFiles), sha256Digest)),
});

/** `versions` are the add-in versions that it may name. */
export function parseWpsBridgeState(text: string | null, versions: readonly string[]): WpsBridgeState {
  if (text === null) throw new AdapterError('WPS bridge state is missing');
  const bridge = parseJsonAs(text, Bridge, 'WPS bridge state is invalid');
  if (!versions.includes(bridge.extensionVersion)) throw new AdapterError('WPS bridge state is invalid');
  return bridge;
}

export function parseWpsOwnershipState(text: string | null): WpsOwnershipState {
  if (text === null) throw new AdapterError('WPS ownership state is missing');
  return parseJsonAs(text, Ownership, 'WPS ownership state is invalid');
}

export const writeWpsBridgeState = ({ installationId, hostVersion, extensionVersion }: WpsBridgeState): string =>
  `${JSON.stringify({ schemaVersion: 1, installationId, hostVersion, extensionVersion })}\n`;

export const writeWpsOwnershipState = (state: WpsOwnershipState): string => {
  const { extensionVersion, publishExistedBefore, fileDigests } = state;
  return `${JSON.stringify({ schemaVersion: 1, extensionVersion, components, publishExistedBefore, fileDigests })}\n`;
};

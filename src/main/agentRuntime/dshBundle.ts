import { randomBytes } from 'node:crypto';
import { closeSync, constants, openSync, readFileSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  bridgeEndpoint,
  type DshWebPetId,
  defaultDshWebPetId,
  dshPluginName,
  dshWebPetCatalog,
  dshWebPetIds,
  isDshWebPetId,
  webPetProtocolVersion,
} from '../../shared/dshBridge.ts';
import { asRecord, parseJson } from '../../shared/json.ts';
import { systemDisk } from '../base/disk.ts';
import { readDshBridgeToken } from './dshHeartbeat.ts';
import type { ObserverDefinition } from './dshObserver/host.ts';
import { integrations } from './integrations.ts';

/** Source texts of the bundled programs that run inside DeepSeek Harness. */
export interface DshPrograms {
  observer: string;
  /** The small pet in the page. */
  overlay: string;
}

export interface DshBundleGiven {
  petId: DshWebPetId;
  /** Where the pet packages lie. */
  petResourceRoot: string;
  programs: DshPrograms;
}

const patch = `- insert:
    - id: vantrel-agent-runtime-observer
      name: '${dshPluginName}'
`;

export function dshPluginPackageJson(petId: DshWebPetId) {
  const { pluginVersion, protocolVersion, capabilityDigest } = integrations.dsh;
  return {
    name: dshPluginName,
    version: pluginVersion,
    description: 'Vantrel Pal lifecycle bridge and animated browser pet for DeepSeek Harness',
    type: 'module',
    main: './index.js',
    exports: { '.': './index.js', './client': './client.js', './package.json': './package.json' },
    files: ['index.js', 'client.js', 'cordis.patch.yml', 'pet-config.json', 'assets'],
    vantrel: {
      protocolVersion,
      capabilityDigest,
      capabilities: ['metadata-only-lifecycle', 'fixed-pet-actions', 'browser-pet'],
      webPet: {
        protocolVersion: webPetProtocolVersion,
        selectedPetId: petId,
        version: dshWebPetCatalog[petId].version,
      },
    },
    dsh: {
      bundle: { patch: './cordis.patch.yml' },
      client: { inject: ['@deepseek-ai/dsh-client-runtime', '@deepseek-ai/dsh-client-ui-layout'], platform: 'web' },
    },
  };
}

export function dshObserverServerScript(petId: DshWebPetId, program: string): string {
  const definition: ObserverDefinition = {
    pet: { id: petId, ...dshWebPetCatalog[petId] },
    integration: integrations.dsh,
  };
  return `const observerDefinition = ${JSON.stringify(definition)};\n${program}`;
}

/** Writes the complete plugin into an empty folder. */
export function writeDshPluginBundle(folder: string, { petId, petResourceRoot, programs }: DshBundleGiven): void {
  const json = (content: object) => JSON.stringify(content, null, 2);
  const files = {
    'package.json': json(dshPluginPackageJson(petId)),
    'cordis.patch.yml': patch,
    'index.js': dshObserverServerScript(petId, programs.observer),
    'client.js': programs.overlay,
    'pet-config.json': json({ schemaVersion: 1, selectedPetId: petId, version: dshWebPetCatalog[petId].version }),
  };
  systemDisk.createFolder(join(folder, 'assets'));
  for (const [name, content] of Object.entries(files)) systemDisk.write(join(folder, name), content, 0o600);
  for (const id of dshWebPetIds) {
    const picture = join(folder, `assets/${id}.webp`);
    systemDisk.copy(join(petResourceRoot, id, 'local/spritesheet.webp'), picture);
    systemDisk.setMode(picture, 0o600);
  }
}

const readRecord = (path: string) => asRecord(parseJson(readFileSync(path, 'utf8')));

/** The pet that the user has chosen for the page. */
export function readDshSelectedPetId(folder: string): DshWebPetId {
  try {
    const id = readRecord(join(folder, 'pet-config.json'))?.selectedPetId;
    return isDshWebPetId(id) ? id : defaultDshWebPetId;
  } catch {
    return defaultDshWebPetId;
  }
}

/** Throws unless every file that DeepSeek Harness loads is there and of this version. */
export function checkDshPluginBundle(folder: string): void {
  const { pluginVersion, protocolVersion, capabilityDigest } = integrations.dsh;
  const manifest = readRecord(join(folder, 'package.json'));
  const ours = asRecord(manifest?.vantrel);
  const config = readRecord(join(folder, 'pet-config.json'));
  const has = (name: string, ...texts: string[]) => {
    const program = readFileSync(join(folder, name), 'utf8');
    return texts.every((text) => program.includes(text));
  };
  const isIntact =
    manifest?.version === pluginVersion &&
    ours?.protocolVersion === protocolVersion &&
    ours.capabilityDigest === capabilityDigest &&
    has('index.js', bridgeEndpoint) &&
    has('client.js', 'Vantrel Pal', 'vantrelPalSprite') &&
    isDshWebPetId(config?.selectedPetId) &&
    typeof config?.version === 'string' &&
    dshWebPetIds.every((id) => readFileSync(join(folder, `assets/${id}.webp`)).length > 0);
  if (!isIntact) throw new Error('DSH_SELF_TEST_FAILED');
}

/** Creates the secret that the pet and the observer share, unless it exists. */
export function ensureDshBridgeToken(path: string): void {
  if (readDshBridgeToken(path)) return;
  systemDisk.createFolder(dirname(path));
  // An incomplete file may be left from a crash.
  systemDisk.remove(path);
  let file: number;
  try {
    file = openSync(path, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, 0o600);
  } catch (error) {
    // Another process was faster.
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return;
    throw error;
  }
  try {
    writeSync(file, randomBytes(32).toString('hex'));
  } finally {
    closeSync(file);
  }
}

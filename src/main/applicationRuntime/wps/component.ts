import { createHash } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { statusOf } from '../../base/realFile.ts';
import { AdapterError } from '../adapterError.ts';
import type { IntegrationFiles } from '../integrationFiles.ts';
import { type WpsAppType, wpsAppTypes } from './names.ts';

export const wpsComponentFiles = ['index.html', 'main.js', 'ribbon.xml', 'runtime.js'] as const;
type ComponentFile = (typeof wpsComponentFiles)[number];
export type WpsComponent = Readonly<Record<ComponentFile, Buffer>>;
export type WpsFileDigests = Readonly<Record<WpsAppType, Readonly<Record<ComponentFile, string>>>>;

const wpsAddinSourceFiles = ['index.html', 'main-et.js', 'main-wpp.js', 'main-wps.js', 'ribbon.xml', 'runtime.js'];
const fileLimit = 256 * 1024;

/** Must not occur in an add-in, since it could read documents or use the network. */
const forbidden =
  /ActiveDocument|ActiveWorkbook|ActivePresentation|\.(?:Name|Path|FullName|Text|Value|Selection)\b|fetch\(|XMLHttpRequest|WebSocket|EventSource|localStorage|document\.cookie|readFileString|writeFileString|readdirSync/;

/** Reads what is to be installed for each program. */
export function readWpsAddinSource(files: IntegrationFiles, folder: string): Record<WpsAppType, WpsComponent> {
  if (!statusOf(folder)?.isDirectory()) throw new AdapterError('WPS add-in source must be a real directory');
  if (readdirSync(folder).sort().join('/') !== wpsAddinSourceFiles.join('/')) {
    throw new AdapterError('WPS add-in source inventory differs');
  }
  const read = (name: string) => files.readBoundedFile(join(folder, name), fileLimit);
  const shared = {
    'index.html': read('index.html'),
    'ribbon.xml': read('ribbon.xml'),
    'runtime.js': read('runtime.js'),
  };
  const runtime = shared['runtime.js'].toString('utf8');
  if (!runtime.includes("application: 'wps'") || forbidden.test(runtime)) {
    throw new AdapterError('WPS add-in privacy contract is invalid');
  }
  return eachType((type) => ({ ...shared, 'main.js': read(`main-${type}.js`) }));
}

export const digestsOf = (components: Record<WpsAppType, WpsComponent>): WpsFileDigests =>
  eachType((type) => eachFile((name) => digest(components[type][name])));

/** Throws unless the folder contains exactly one of these sets of files. */
export function assertWpsComponentDigests(
  files: IntegrationFiles,
  folder: string,
  expected: readonly WpsFileDigests[WpsAppType][],
): void {
  if (!statusOf(folder)?.isDirectory()) throw new AdapterError('WPS add-in component must be a real directory');
  if (readdirSync(folder).sort().join('/') !== wpsComponentFiles.join('/')) {
    throw new AdapterError('WPS add-in component inventory differs');
  }
  const found = eachFile((name) => digest(files.readBoundedFile(join(folder, name), fileLimit)));
  if (!expected.some((digests) => wpsComponentFiles.every((name) => digests[name] === found[name]))) {
    throw new AdapterError('Installed WPS add-in differs');
  }
}

const digest = (content: Buffer) => createHash('sha256').update(content).digest('hex');

const eachType = <Value>(of: (type: WpsAppType) => Value) =>
  Object.fromEntries(wpsAppTypes.map((type) => [type, of(type)])) as Record<WpsAppType, Value>;
const eachFile = <Value>(of: (name: ComponentFile) => Value) =>
  Object.fromEntries(wpsComponentFiles.map((name) => [name, of(name)])) as Record<ComponentFile, Value>;

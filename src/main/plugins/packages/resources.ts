import { characterImageResourcePaths, isCharacterImagePlugin } from '../../../shared/characterResources/assets.ts';
import { pluginOwnershipCatalog } from '../base/ownership.ts';

/** The files that a packed plugin brings for the application: these and no others. */

export interface ApplicationResourceSpec {
  readonly pluginId: string;
  /** Relative to the application's `resources` folder. */
  readonly resourceDirectory: string;
  readonly files: readonly string[];
  /** What the application's adapter installs: one of the files, or a folder. */
  readonly adapterResource: string;
  readonly maxFileBytes: number;
}

const kilobyte = 1024;
const archives = {
  vscode: 'vantrel-pal-vscode-0.1.0.vsix',
  jetbrains: 'vantrel-pal-jetbrains-0.1.0.jar',
  blender: 'vantrel-pal-blender-0.1.0.zip',
};

export const applicationResourceSpecs: readonly ApplicationResourceSpec[] = [
  {
    pluginId: 'application.vscode',
    resourceDirectory: 'vscode-extension',
    files: [archives.vscode],
    adapterResource: archives.vscode,
    maxFileBytes: 8192 * kilobyte,
  },
  {
    pluginId: 'application.jetbrains',
    resourceDirectory: 'jetbrains-plugin',
    files: [archives.jetbrains],
    adapterResource: archives.jetbrains,
    maxFileBytes: 2048 * kilobyte,
  },
  {
    pluginId: 'application.terminal',
    resourceDirectory: 'shell-integration',
    files: ['bash.bash.template', 'fish.fish.template', 'zsh.zsh.template'],
    adapterResource: '.',
    maxFileBytes: 256 * kilobyte,
  },
  {
    pluginId: 'application.browser',
    resourceDirectory: 'browser-extension',
    files: [
      ...['manifest.json', 'options.css', 'options.html', 'options.js', 'service-worker.js'],
      ...[1, 2, 3, 4, 5, 6, 7, 8].map((slot) => `site-slot-${slot}.js`),
    ],
    adapterResource: '.',
    maxFileBytes: 256 * kilobyte,
  },
  {
    pluginId: 'application.obsidian',
    resourceDirectory: 'obsidian-plugin',
    files: ['main.js', 'manifest.json'],
    adapterResource: '.',
    maxFileBytes: 256 * kilobyte,
  },
  {
    pluginId: 'application.blender',
    resourceDirectory: 'blender-extension',
    files: [archives.blender, 'source/license.txt', 'source/init.py', 'source/blender_manifest.toml'],
    adapterResource: archives.blender,
    maxFileBytes: 512 * kilobyte,
  },
  {
    pluginId: 'application.wps',
    resourceDirectory: 'wps-addin',
    files: ['index.html', 'main-et.js', 'main-wpp.js', 'main-wps.js', 'ribbon.xml', 'runtime.js'].map(
      (name) => `source/${name}`,
    ),
    adapterResource: 'source',
    maxFileBytes: 256 * kilobyte,
  },
];

export const isReviewedApplicationPlugin = (pluginId: string): boolean =>
  applicationResourceSpecs.some((spec) => spec.pluginId === pluginId);

/** The features and agents, which became packages in the last stage of the migration. */
export const isReviewedFeaturePlugin = (pluginId: string): boolean =>
  pluginOwnershipCatalog.some(({ id, stage }) => id === pluginId && stage === 'g8.5');

/** Texts that the pet says until it has downloaded newer ones, and the keys to verify those. */
export const featureContentResourceFiles: readonly string[] = [
  'quotes/fallback-v1.json',
  'quotes/fallback-v1.provenance.json',
  'quotes/stable-signing-keys-v1.json',
  'routine-reminders/fallback-v1.json',
  'routine-reminders/fallback-v1.provenance.json',
  'tap-replies/fallback-v1.json',
  'tap-replies/fallback-v1.provenance.json',
];

export const featureResourcePath = (pluginId: string): string => `payload/feature-resources/${pluginId}`;

export const applicationResourcePath = (pluginId: string): string =>
  `payload/application-resources/${pluginId.slice('application.'.length)}`;

/** Paths of a feature's files in its folder in the package. When there are none, the folder must not exist. */
export function featureResourceFiles(pluginId: string): readonly string[] {
  if (isCharacterImagePlugin(pluginId)) return characterImageResourcePaths(pluginId);
  if (pluginId !== 'builtin.proactive-companion') return [];
  return featureContentResourceFiles.map((path) => `content/${path}`);
}

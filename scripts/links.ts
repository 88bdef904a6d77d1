/** `npm run links`: packs what the pet installs into other applications. The same sources give the same bytes. */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { build as esbuild } from 'esbuild';
import { ZipFile } from 'yazl';
import { Hindrance, root, run, say, setUp } from './setup.mjs';

interface Package {
  archive: string;
  /** Files and folders that go into the archive. When one changes, it has to be packed again. */
  sources: readonly string[];
  files: (link: Package) => Files | Promise<Files>;
}

/** Contents by name in the archive. */
type Files = ReadonlyMap<string, Uint8Array>;

export const packages: readonly Package[] = [
  {
    archive: 'resources/vscode-extension/vantrel-pal-vscode-0.1.0.vsix',
    sources: [
      ...['extension.ts', 'manifest.json', 'package'].map((name) => `links/vscode/${name}`),
      ...['eventTypes', 'eventWriter'].map((name) => `src/main/applicationRuntime/${name}.ts`),
      ...['src/main/base/serialQueue.ts', 'src/shared/clock.ts'],
    ],
    files: vscodeExtension,
  },
  {
    archive: 'resources/jetbrains-plugin/vantrel-pal-jetbrains-0.1.0.jar',
    sources: ['links/jetbrains/platform', 'links/jetbrains/plugin'],
    files: jetbrainsPlugin,
  },
  {
    archive: 'resources/blender-extension/vantrel-pal-blender-0.1.0.zip',
    sources: ['links/blender'],
    files: () => filesBelow(join(root, 'links/blender')),
  },
];

async function vscodeExtension({ sources }: Package): Promise<Files> {
  const { metafile, outputFiles } = await esbuild({
    absWorkingDir: root,
    entryPoints: ['links/vscode/extension.ts'],
    bundle: true,
    write: false,
    metafile: true,
    platform: 'node',
    format: 'cjs',
    // The Node of the oldest VS Code that the extension supports.
    target: 'node16',
    external: ['vscode'],
  });
  const unknown = Object.keys(metafile.inputs).filter((path) => !sources.includes(path));
  if (unknown.length)
    throw new Hindrance(`The extension is also made of ${unknown.join(', ')}: add it to its sources.`);
  const [program] = outputFiles;
  return new Map([
    ...filesBelow(join(root, 'links/vscode/package')),
    ['extension/package.json', readFileSync(join(root, 'links/vscode/manifest.json'))],
    ['extension/extension.js', Buffer.from(program!.contents)],
  ]);
}

/** Compiled against declarations of the few calls that it uses, since the IDE's own libraries are large. */
function jetbrainsPlugin(): Files {
  const classes = join(root, 'out/links/jetbrains');
  rmSync(classes, { recursive: true, force: true });
  const sources = join(root, 'links/jetbrains');
  compileJava(join(sources, 'platform'), join(classes, 'platform'));
  compileJava(join(sources, 'plugin'), join(classes, 'plugin'), join(classes, 'platform'));
  const description = 'META-INF/plugin.xml';
  return new Map([
    [description, readFileSync(join(sources, 'plugin', description))],
    ...filesBelow(join(classes, 'plugin')),
  ]);
}

export function compileJava(sources: string, classes: string, ...libraries: string[]): void {
  const files = [...filesBelow(sources).keys()].filter((name) => name.endsWith('.java'));
  const options = ['--release', '17', '-g:none', '-Xlint:all', '-Werror', '-d', classes, '-cp', libraries.join(':')];
  const { status } = spawnSync('javac', [...options, ...files], { cwd: sources, stdio: 'inherit' });
  if (status !== 0) throw new Hindrance('The Java compiler is not content. The lines above say why.');
}

/** Digest of the sources. Stored as the comment of the archive, it tells when that is outdated. */
export const sourcesOf = ({ sources }: Package): string => {
  const digest = createHash('sha256');
  for (const source of sources) {
    for (const [name, content] of filesBelow(join(root, source))) {
      digest.update(`${source}/${name} ${content.length}\n`).update(content);
    }
  }
  return `sources ${digest.digest('hex')}`;
};

/** Files by relative path, sorted. For a single file the path is empty. */
function filesBelow(path: string): Map<string, Buffer> {
  if (statSync(path).isFile()) return new Map([['', readFileSync(path)]]);
  const entries = readdirSync(path, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const names = entries.map((entry) => join(entry.parentPath, entry.name).slice(path.length + 1)).sort();
  return new Map(names.map((name) => [name, readFileSync(join(path, name))]));
}

/** Without compression, which gives other bytes with other versions of zlib. */
function pack(files: Files, comment: string): Promise<Buffer> {
  const zip = new ZipFile();
  const options = { mtime: new Date(1980, 0, 1), forceDosTimestamp: true, mode: 0o100644, compress: false };
  for (const [name, content] of files) zip.addBuffer(Buffer.from(content), name, options);
  zip.end({ comment, forceZip64Format: false });
  return buffer(zip.outputStream);
}

if (import.meta.main) {
  await run(async () => {
    setUp('links');
    for (const link of packages) {
      const archive = await pack(await link.files(link), sourcesOf(link));
      mkdirSync(dirname(join(root, link.archive)), { recursive: true });
      writeFileSync(join(root, link.archive), archive);
      say(`${link.archive}: ${archive.length} bytes`);
    }
    return 0;
  });
}

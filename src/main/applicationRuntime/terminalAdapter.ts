import { accessSync, constants } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { OutsideTools } from '../base/outsideTools.ts';
import { statusOf } from '../base/realFile.ts';
import type { Environment } from '../base/userEnvironment.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { readBundleShortVersion } from './bundledApplication.ts';
import { IntegrationFiles, newInstallationId } from './integrationFiles.ts';
import {
  brokenIntegration,
  type FoundIntegration,
  notInstalled,
  PackageAdapter,
  type PackageAdapterGiven,
} from './packageAdapter.ts';
import {
  appendShellIntegrationBlock,
  assertShellPrivacyBoundary,
  fillShellTemplate,
  hasShellIntegrationMarker,
  readShellIntegrationVersion,
  removeExactBlock,
  removeShellIntegrationBlock,
  reportsInto,
  type ShellKind,
  shellIntegrationBlock,
  shellKinds,
} from './shellHook.ts';

const startupLimit = 1_048_576;
const scriptLimit = 262_144;

const startupFiles: Record<ShellKind, string> = {
  zsh: '.zshrc',
  bash: '.bash_profile',
  fish: '.config/fish/config.fish',
};

/** Ends the line of a .bash_profile that we have made, to know it from one that its user wrote. */
const ownProfile = '# Vantrel Pal made this file, and bash reads it instead';

interface Shell {
  kind: ShellKind;
  path: string;
  version: string;
  /** Folder of its start-up files. */
  folder: string;
}

interface TerminalProduct {
  name: string | null;
  version: string | null;
  path: string | null;
}

export interface TerminalAdapterGiven extends PackageAdapterGiven {
  integrationDirectory?: string;
  outboxDirectory: string;
  /** `SHELL` in it is the user's shell. */
  environment: Environment;
  tools: Pick<OutsideTools, 'run' | 'launch'>;
  /** Shell that is tried before all others. */
  shellPath?: string;
  /** Used instead of the shell's own start-up files. */
  rcPath?: string;
  terminalAppPath?: string;
  /** Command that opens a terminal. Not needed on macOS. */
  openCommand?: string;
  openArguments?: readonly string[];
}

/** Links the user's shell: a marked block in its start-up file runs our hook in each new shell. */
export class TerminalAdapter extends PackageAdapter<TerminalAdapterGiven> {
  readonly runtimeId = 'terminal';
  readonly expectedExtensionVersion = '0.1.0';
  readonly #integrationDirectory: string;
  readonly #installationId: string;
  readonly #files: IntegrationFiles;
  #tidiedFor: string | undefined;

  constructor(given: TerminalAdapterGiven) {
    const { homeDirectory, outboxDirectory } = given;
    const { integrationDirectory = join(homeDirectory, '.vantrel-pal/shell-integration-v1') } = given;
    super(given, 'Shell', 'template', [homeDirectory, integrationDirectory, outboxDirectory]);
    this.#integrationDirectory = integrationDirectory;
    this.#installationId = join(integrationDirectory, 'installation-id');
    this.#files = new IntegrationFiles('terminal', { own: [integrationDirectory, outboxDirectory], disk: this.disk });
  }

  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    const shell = await this.#resolveShell();
    // Before the first probe of each build or plugin version, and before every action.
    if (action !== 'probe' || this.#tidiedFor !== this.resource) this.#tidyUp(shell);
    if (action === 'probe') return this.#probe(shell);
    if (!shell) throw new AdapterError('No supported interactive shell was found', { code: 'SOFTWARE_NOT_FOUND' });
    if (action === 'open') {
      await this.#open();
      return null;
    }
    if (action === 'self-test') return this.#selfTest(shell);
    if (action === 'uninstall') await this.#uninstall(shell);
    else await this.#install(shell);
    return this.#probe(shell);
  }

  // ----------------------------------------------------------------------------- what is there

  async #resolveShell(): Promise<Shell | undefined> {
    const { shellPath, environment, platform, tools } = this.given;
    const usual = platform === 'win32' ? [] : ['/bin/zsh', '/bin/bash', '/opt/homebrew/bin/fish'];
    for (const path of new Set([shellPath, environment.SHELL, ...usual])) {
      const kind = path && isAbsolute(path) && shellKinds.find((kind) => kind === basename(path));
      if (!kind) continue;
      try {
        accessSync(path, constants.X_OK);
        const said = await tools.run(path, ['--version'], { timeLimitMs: 5000, outputLimitBytes: 32_768 });
        // bash prints its licence after the version.
        const [version = ''] = said.trim().split('\n');
        const folder = kind === 'zsh' ? await this.#askForFolder(path) : this.given.homeDirectory;
        return { kind, path, version: version.trim().slice(0, 80) || kind, folder };
      } catch {
        // Tries the next one.
      }
    }
    return undefined;
  }

  /** Asks zsh itself, since its first start-up file can move all others to another folder. */
  async #askForFolder(zsh: string): Promise<string> {
    const { homeDirectory, tools } = this.given;
    try {
      const question = ['-c', 'print; print -r -- $ZDOTDIR'];
      const said = await tools.run(zsh, question, { timeLimitMs: 5000, outputLimitBytes: 32_768 });
      const folder = said.trimEnd().split('\n').at(-1) ?? '';
      return isAbsolute(folder) ? folder : homeDirectory;
    } catch {
      return homeDirectory;
    }
  }

  async #readTerminalProduct(): Promise<TerminalProduct> {
    const { platform, terminalAppPath, homeDirectory } = this.given;
    if (platform !== 'darwin') return { name: null, version: null, path: null };
    const candidates = [terminalAppPath, '/Applications/iTerm.app', join(homeDirectory, 'Applications/iTerm.app')];
    const path = candidates.find((path) => path && statusOf(path)?.isDirectory());
    if (!path) return { name: 'Terminal', version: null, path: '/System/Applications/Utilities/Terminal.app' };
    return { name: 'iTerm2', version: readBundleShortVersion(path) ?? (await this.#askForVersion(path)), path };
  }

  async #askForVersion(appPath: string): Promise<string | null> {
    const question = ['read', join(appPath, 'Contents/Info.plist'), 'CFBundleShortVersionString'];
    try {
      const limits = { timeLimitMs: 5000, outputLimitBytes: 4096 };
      return (await this.given.tools.run('/usr/bin/defaults', question, limits)).trim().slice(0, 80) || null;
    } catch {
      return null;
    }
  }

  async #probe(shell: Shell | undefined): Promise<ApplicationDiscovery> {
    if (!shell) return emptyApplicationDiscovery;
    const { name, version } = await this.#readTerminalProduct();
    return {
      availability: 'detected',
      detectedVersion: version ?? shell.version,
      detectedProduct: name ?? `Interactive ${shell.kind}`,
      detectedBuild: `${shell.kind} ${shell.version}`.slice(0, 80),
      // We do not write through symbolic links, which mostly lead to dotfiles that the user manages elsewhere.
      compatible: !this.#startupPaths(shell).some((path) => this.#isLinked(path)),
      ...this.#look(shell),
    };
  }

  #look(shell: Shell): FoundIntegration {
    const { kind } = shell;
    try {
      const block = this.#block(kind);
      const script = this.#files.readOptionalBoundedText(this.#scriptPath(kind), scriptLimit);
      const paths = this.#startupPaths(shell).filter((path) => script !== null || !this.#isLinked(path));
      const startups = paths.map((path) => this.#readStartup(path) ?? '');
      if (script === null && !startups.some(hasShellIntegrationMarker)) {
        return notInstalled;
      }
      const isWhole = this.#isCurrent(kind, script ?? '') && startups.every((text) => text.includes(block));
      const installedExtensionVersion = readShellIntegrationVersion(script ?? '');
      return { integration: isWhole ? 'installed' : 'broken', installedExtensionVersion };
    } catch {
      return brokenIntegration;
    }
  }

  // ---------------------------------------------------------------------------------- our files

  #hook(kind: ShellKind) {
    return { kind, outbox: this.given.outboxDirectory };
  }

  #scriptPath(kind: ShellKind): string {
    return join(this.#integrationDirectory, `vantrel-pal.${kind}`);
  }

  #fillScript(kind: ShellKind, installationId: string): string {
    const template = this.#files.readBoundedText(join(this.resource, `${kind}.${kind}.template`), scriptLimit);
    return fillShellTemplate(template, { ...this.#hook(kind), installationId, version: this.expectedExtensionVersion });
  }

  /** Removes leftovers of interrupted writes, and updates installed hooks of this version. Open shells keep theirs. */
  #tidyUp(shell: Shell | undefined): void {
    this.#tidiedFor = this.resource;
    const startups = shell ? this.#startupPaths(shell) : [];
    this.#files.removeLeftovers([this.#integrationDirectory, ...startups.map((path) => dirname(path))]);
    for (const kind of shellKinds) {
      try {
        const before = this.#files.readOptionalBoundedText(this.#scriptPath(kind), scriptLimit);
        const installationId = this.#files.readInstallationId(this.#installationId);
        if (before === null || !installationId || !this.#isCurrent(kind, before)) continue;
        const script = this.#fillScript(kind, installationId);
        if (script !== before) this.#files.writeIntegrationFileAtomic(this.#scriptPath(kind), script);
      } catch {
        // The earlier hook goes on working.
      }
    }
  }

  #isCurrent(kind: ShellKind, script: string): boolean {
    return (
      readShellIntegrationVersion(script) === this.expectedExtensionVersion && reportsInto(script, this.#hook(kind))
    );
  }

  #startupPaths({ kind, folder }: Shell): string[] {
    const { rcPath } = this.given;
    return rcPath ? [rcPath] : this.#usualStartupPaths(kind, folder);
  }

  #usualStartupPaths(kind: ShellKind, folder: string): string[] {
    const { platform } = this.given;
    // Only macOS terminals start login shells, which read .bash_profile. All others read .bashrc.
    const names = [startupFiles[kind], ...(kind === 'bash' && platform !== 'darwin' ? ['.bashrc'] : [])];
    return names.map((name) => join(folder, name));
  }

  #isLinked(path: string): boolean {
    const folder = dirname(path);
    const parts = folder === this.given.homeDirectory ? [path] : [path, folder];
    return parts.some((part) => statusOf(part)?.isSymbolicLink());
  }

  /** Reads one character for each byte, so that the user's file is written back unchanged in any encoding. */
  #readStartup(path: string): string | null {
    return this.#files.readOptionalBoundedFile(path, startupLimit)?.toString('latin1') ?? null;
  }

  #block(kind: ShellKind): string {
    return Buffer.from(shellIntegrationBlock(kind, this.#scriptPath(kind))).toString('latin1');
  }

  #writeStartup(path: string, text: string): void {
    const mode = (statusOf(path)?.mode ?? 0o600) & 0o777;
    this.#files.writeIntegrationFileAtomic(path, Buffer.from(text, 'latin1'), mode);
  }

  /** bash reads only the first of three files, so a new .bash_profile has to run the file that was read until now. */
  #newStartup(path: string): string {
    if (basename(path) !== '.bash_profile') return '';
    const hidden = ['.bash_login', '.profile'].find((name) => this.#files.pathExists(join(dirname(path), name)));
    return hidden ? `if [ -r ~/${hidden} ]; then . ~/${hidden}; fi ${ownProfile}` : '';
  }

  // -------------------------------------------------------------------------------- what is done

  async #install(shell: Shell): Promise<void> {
    const { kind } = shell;
    this.#files.prepareOwnFolders();
    const installationId = this.#files.readInstallationId(this.#installationId) ?? newInstallationId();
    const script = this.#fillScript(kind, installationId);
    const startups = this.#startupPaths(shell).map((path) => {
      const text = this.#readStartup(path) ?? this.#newStartup(path);
      return { path, text: appendShellIntegrationBlock(text, this.#block(kind)) };
    });
    const scriptPath = this.#scriptPath(kind);
    await this.#files.changeTogether([this.#installationId, scriptPath, ...startups.map(({ path }) => path)], () => {
      this.#files.writeIntegrationFileAtomic(this.#installationId, `${installationId}\n`);
      this.#files.writeIntegrationFileAtomic(scriptPath, script);
      for (const { path, text } of startups) this.#writeStartup(path, text);
    });
  }

  /** Looks into the files of all shells, since the user may have had another one at the installation. */
  async #uninstall(shell: Shell): Promise<void> {
    const startups = this.#startupPaths(shell);
    const changes = startups.map((path) => this.#change(path, removeShellIntegrationBlock));
    const { homeDirectory } = this.given;
    const folders = new Set([
      homeDirectory,
      shell.kind === 'zsh' ? shell.folder : await this.#askForFolder('/bin/zsh'),
    ]);
    for (const kind of shellKinds) {
      const block = this.#block(kind);
      for (const path of [...folders].flatMap((folder) => this.#usualStartupPaths(kind, folder))) {
        if (startups.includes(path)) continue;
        try {
          changes.push(this.#change(path, (text) => removeExactBlock(text, block)));
        } catch {
          // A file that cannot be read has nothing of ours.
        }
      }
    }
    const changed = changes.filter((change) => change !== undefined);
    await this.#files.changeTogether(
      changed.map(({ path }) => path),
      () => {
        for (const { path, text } of changed) {
          // A .bash_profile without a line of the user's would only hide a .profile that comes later. Other files stay,
          // also empty ones: without a .zshrc, each new zsh asks how it should be set up.
          const isEmpty = text.split('\n').every((line) => !line || line.endsWith(ownProfile));
          if (isEmpty && basename(path) === '.bash_profile') this.#files.removeIntegrationFile(path);
          else this.#writeStartup(path, text);
        }
      },
    );
    for (const kind of shellKinds) this.#files.removeIntegrationFile(this.#scriptPath(kind));
    this.#files.removeIntegrationFile(this.#installationId);
  }

  #change(path: string, change: (text: string) => string): { path: string; text: string } | undefined {
    const before = this.#readStartup(path);
    const text = change(before ?? '');
    if (before === null || text === before) return undefined;
    // Without a line break at the end, the next appended line would continue the last one.
    return { path, text: text.replace(/[^\n]$/, '$&\n') };
  }

  async #selfTest(shell: Shell): Promise<ApplicationDiscovery> {
    const found = await this.#probe(shell);
    if (found.integration !== 'installed') throw new AdapterError('Shell integration is not current');
    const path = this.#scriptPath(shell.kind);
    assertShellPrivacyBoundary(this.#files.readBoundedText(path, scriptLimit), this.#hook(shell.kind));
    await this.given.tools.run(shell.path, ['-n', path], { timeLimitMs: 10_000, outputLimitBytes: 131_072 });
    this.#files.preparePrivateDirectory(this.given.outboxDirectory);
    return found;
  }

  async #open(): Promise<void> {
    const { platform, tools, openCommand, openArguments, homeDirectory: folder } = this.given;
    if (openCommand) return tools.launch(openCommand, openArguments ?? [], { folder });
    const { path } = await this.#readTerminalProduct();
    // On other systems `open` is a different command.
    if (platform !== 'darwin' || !path) throw new AdapterError('No terminal was found', { code: 'SOFTWARE_NOT_FOUND' });
    await tools.launch('/usr/bin/open', openArguments ?? ['-a', path], { folder });
  }
}

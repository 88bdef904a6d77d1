import { accessSync, constants, readFileSync, statSync } from 'node:fs';
import { basename, isAbsolute, join } from 'node:path';
import type { OutsideTools } from '../base/outsideTools.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import type { Environment } from '../base/userEnvironment.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { PackageAdapter, type PackageAdapterGiven } from './packageAdapter.ts';

const extensionId = 'vantrel.vantrel-pal';
/** A smaller package is incomplete. */
const leastPackageBytes = 512;
const limits = { timeLimitMs: 30_000, outputLimitBytes: 262_144 };

export interface VscodeAdapterGiven extends PackageAdapterGiven {
  /** Folder for the copy of the package from which VS Code installs. */
  integrationDirectory: string;
  environment: Environment;
  tools: Pick<OutsideTools, 'run' | 'launch'>;
  /** Tried before the usual places of VS Code's command-line tool. */
  command?: string;
  /** Profile of VS Code, when it is not the user's own. */
  userDataDirectory?: string;
  extensionsDirectory?: string;
}

/** Links VS Code by its own command-line tool, and touches none of its folders. */
export class VscodeAdapter extends PackageAdapter<VscodeAdapterGiven> {
  readonly runtimeId = 'vscode';
  readonly expectedExtensionVersion = '0.1.0';
  #remembered: { state: string; answer: ApplicationDiscovery } | undefined;

  constructor(given: VscodeAdapterGiven) {
    super(given, 'VS Code', 'extension');
  }

  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    const tool = this.#resolveCommand();
    if (action === 'probe') return this.#probe(tool);
    if (action === 'self-test') return this.#selfTest(tool);
    if (!tool) throw new AdapterError('VS Code CLI is unavailable', { code: 'SOFTWARE_NOT_FOUND' });
    if (action === 'open') {
      const environment = this.#commandEnvironment();
      await this.given.tools.launch(tool, [...this.#profile(), '--new-window'], { environment });
      return null;
    }
    if (action === 'uninstall') await this.#execute(tool, '--uninstall-extension', extensionId);
    else await this.#execute(tool, '--install-extension', this.#prepareVsix(), '--force');
    return this.#ask(tool);
  }

  #resolveCommand(): string | undefined {
    const { command, platform, homeDirectory, environment } = this.given;
    const inBundle = 'Applications/Visual Studio Code.app/Contents/Resources/app/bin/code';
    const { LOCALAPPDATA = '' } = environment;
    const usual =
      platform === 'darwin'
        ? [join('/', inBundle), join(homeDirectory, inBundle)]
        : platform === 'win32'
          ? [join(LOCALAPPDATA, 'Programs/Microsoft VS Code/bin/code.cmd')]
          : ['/usr/local/bin/code', '/usr/bin/code', '/snap/bin/code'];
    return [command, ...usual].find((path) => path && isAbsolute(path) && isExecutable(path));
  }

  /** Asks the tool only when something has changed, since it has to be started twice for one answer. */
  async #probe(tool: string | undefined): Promise<ApplicationDiscovery> {
    if (!tool) return emptyApplicationDiscovery;
    const state = this.#stateOf(tool);
    return state !== undefined && this.#remembered?.state === state ? this.#remembered.answer : this.#ask(tool);
  }

  async #ask(tool: string): Promise<ApplicationDiscovery> {
    const found = {
      ...emptyApplicationDiscovery,
      availability: 'detected',
      detectedProduct: 'Visual Studio Code',
    } as const;
    const state = this.#stateOf(tool);
    this.#remembered = undefined;
    try {
      const [version = ''] = (await this.#execute(tool, '--version')).split('\n');
      const extensions = (await this.#execute(tool, '--list-extensions', '--show-versions')).split('\n');
      const own = extensions
        .map((line) => line.trim())
        .find((line) => line.toLowerCase().startsWith(`${extensionId}@`));
      const installedExtensionVersion = own?.slice(extensionId.length + 1) || null;
      const integration = installedExtensionVersion ? 'installed' : 'not_installed';
      const answer = {
        ...found,
        detectedVersion: version.trim() || null,
        integration,
        installedExtensionVersion,
      } as const;
      if (state !== undefined) this.#remembered = { state, answer };
      return answer;
    } catch {
      return { ...found, integration: 'broken' };
    }
  }

  /** Changes whenever the tool or its extensions change. Undefined when their files cannot be read. */
  #stateOf(tool: string): string | undefined {
    const { extensionsDirectory, environment, homeDirectory } = this.given;
    const folder = extensionsDirectory ?? environment.VSCODE_EXTENSIONS ?? join(homeDirectory, '.vscode/extensions');
    try {
      const states = [tool, join(folder, 'extensions.json')].map((path) => statSync(path));
      return [tool, ...states.map(({ ino, size, mtimeMs }) => `${ino} ${size} ${mtimeMs}`)].join('|');
    } catch {
      return undefined;
    }
  }

  async #selfTest(tool: string | undefined): Promise<ApplicationDiscovery> {
    if (readFileSync(this.resource).length < leastPackageBytes) {
      throw new AdapterError('VS Code extension package is incomplete');
    }
    if (!tool) throw new AdapterError('VS Code CLI is unavailable', { code: 'SOFTWARE_NOT_FOUND' });
    const found = await this.#ask(tool);
    if (found.installedExtensionVersion !== this.expectedExtensionVersion) {
      throw new AdapterError('VS Code extension is not current');
    }
    return found;
  }

  /** Copies the package, since VS Code may not be allowed to read the pet's own folder. */
  #prepareVsix(): string {
    const copy = join(this.given.integrationDirectory, basename(this.resource));
    writePrivateFile(copy, readFileSync(this.resource), { folder: 'close', disk: this.disk });
    return copy;
  }

  #execute(tool: string, ...given: string[]): Promise<string> {
    const environment = this.#commandEnvironment();
    return this.given.tools.run(tool, [...this.#profile(), ...given], { ...limits, environment });
  }

  #profile(): string[] {
    const { userDataDirectory, extensionsDirectory } = this.given;
    return [
      ...(userDataDirectory ? ['--user-data-dir', userDataDirectory] : []),
      ...(extensionsDirectory ? ['--extensions-dir', extensionsDirectory] : []),
    ];
  }

  /** The tool is a script that needs the usual programs, and a desktop program can lack their folders on its PATH. */
  #commandEnvironment(): Environment {
    const { environment, platform } = this.given;
    if (platform === 'win32') return environment;
    const own = (environment.PATH ?? '').split(':').filter(Boolean);
    return { ...environment, PATH: [...new Set([...own, '/usr/local/bin', '/usr/bin', '/bin'])].join(':') };
  }
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

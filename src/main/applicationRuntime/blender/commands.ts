/*
 * Runs Blender's command line to manage one extension repository and the extension in it. The
 * public methods only choose the arguments; `#run` adds the shared limits and the environment, and
 * turns failures of the tool into `AdapterError`. Nothing is remembered between calls, so the
 * caller keeps their order.
 */
import { type OutsideTools, ToolError } from '../../base/outsideTools.ts';
import type { Environment } from '../../base/userEnvironment.ts';
import { AdapterError } from '../adapterError.ts';
import { blenderExtensionId } from './extensionPackage.ts';

export const blenderRepositoryId = 'vantrel_pal';

const limits = { timeLimitMs: 60_000, outputLimitBytes: 1_048_576 };

/** The extension commands of Blender's command line. */
export class BlenderCommands {
  readonly #executable: string;
  readonly #environment: Environment | undefined;
  readonly #tools: Pick<OutsideTools, 'run'>;

  constructor(executable: string, given: { environment?: Environment; tools: Pick<OutsideTools, 'run'> }) {
    this.#executable = executable;
    this.#environment = given.environment;
    this.#tools = given.tools;
  }

  async addRepository(folder: string): Promise<void> {
    await this.#run('repo-add', blenderRepositoryId, '--name', 'Vantrel Pal', '--directory', folder);
  }

  async removeRepository(): Promise<void> {
    await this.#run('repo-remove', blenderRepositoryId);
  }

  async hasRepository(): Promise<boolean> {
    // The id must begin a line and end at the colon: `vantrel_pal:` counts, `vantrel_pal_two:`
    // does not.
    return new RegExp(`^${blenderRepositoryId}:`, 'm').test(await this.#run('repo-list'));
  }

  /** Resolves even if Blender has installed nothing. */
  async install(archive: string): Promise<void> {
    // `-e` also enables the extension, which installing alone would not do.
    await this.#run('install-file', '-r', blenderRepositoryId, '-e', archive);
  }

  async remove(): Promise<void> {
    await this.#run('remove', blenderExtensionId);
  }

  async #run(...command: string[]): Promise<string> {
    // Without an environment the key is left out, rather than passed as undefined.
    const options = { ...limits, ...(this.#environment && { environment: this.#environment }) };
    try {
      return await this.#tools.run(this.#executable, ['--command', 'extension', ...command], options);
    } catch (cause) {
      // The new message is a fixed text with exit code or signal, so it may be logged. Other
      // errors pass unchanged and keep their system codes, by which a full disk is recognised.
      throw cause instanceof ToolError ? new AdapterError(describe(cause), { cause }) : cause;
    }
  }
}

function describe({ reason, exit }: ToolError): string {
  if (reason === 'too much output') return 'Blender command output exceeds limit';
  if (reason === 'too slow') return 'Blender command timed out';
  return `Blender command failed: code=${exit?.code ?? null} signal=${exit?.signal ?? null}`;
}

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { petProgram } from '../../scripts/setup.mjs';
import type { PublicConfig } from '../../src/shared/config.ts';
import { appTexts } from '../../src/shared/i18n/app.ts';
import { Driver, type WindowReport } from '../harness/driver.ts';
import { until } from '../harness/until.ts';

/** The pet on the desktop of this machine, controlled through its driver only: no mouse, no keyboard. */
export class TriedPet {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #socket: string;
  #driver: Driver | undefined;
  #program: ChildProcess | undefined;
  said = '';

  constructor(environment: NodeJS.ProcessEnv, socket: string) {
    this.#environment = { ...environment, VANTREL_E2E_DRIVER: socket };
    this.#socket = socket;
  }

  /** Takes minutes when Electron has to be fetched first. */
  async start(): Promise<void> {
    const program = spawn('node', petProgram, { env: this.#environment, stdio: ['ignore', 'pipe', 'pipe'] });
    this.#program = program;
    for (const stream of [program.stdout, program.stderr]) stream.on('data', (text) => (this.said += text));
    this.#driver = await until(
      'the pet to answer',
      () => {
        if (program.exitCode !== null) throw new Error(`It ended at once with ${program.exitCode}`);
        return Driver.connect(this.#socket).catch(() => null);
      },
      { patience: 600_000 },
    );
    await this.window('pet');
  }

  /** Returns the exit code. `byKey`: as Ctrl+C does it, whose signal arrives several times. */
  async quit({ byKey = false } = {}): Promise<number | null> {
    const ended = once(this.#program!, 'close');
    if (!byKey) await this.#call.call('quit', {});
    else {
      for (let times = 0; times < 3; times++) {
        this.#program!.kill('SIGINT');
        await sleep(20);
      }
    }
    const [code] = await ended;
    this.#driver?.close();
    return code;
  }

  kill(): void {
    this.#program?.kill();
  }

  window(role: string): Promise<WindowReport> {
    return until(`a ${role} window`, async () => {
      const windows = await this.#call.call('windows', {});
      return windows.find((window) => window.role === role && window.visible);
    });
  }

  async open(role: string, entry: 'traySettings' | 'trayConversation'): Promise<void> {
    await until(`${role} in the menu`, async () => {
      const { effectiveLanguage } = await this.evaluate<PublicConfig>('pet', 'api.getConfig()');
      return this.#call.call('chooseMenu', { menu: 'tray', label: appTexts[effectiveLanguage][entry] });
    });
    await this.window(role);
  }

  evaluate<Answer>(window: string, expression: string): Promise<Answer> {
    return this.#call.call('evaluate', { window, expression }) as Promise<Answer>;
  }

  async picture(window: string): Promise<Buffer> {
    return Buffer.from((await this.#call.call('screenshot', { window })).png, 'base64');
  }

  get #call(): Driver {
    if (!this.#driver) throw new Error('The pet is not running');
    return this.#driver;
  }
}

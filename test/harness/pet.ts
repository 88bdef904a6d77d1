import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { cp, mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { VirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { PetWindowState } from '../../src/shared/petWindow.ts';
import type { DriverEvent } from '../../src/shell/driver.ts';
import type { DialogAnswer, Shown } from '../../src/shell/witness.ts';
import { AppWindow } from './appWindow.ts';
import { Driver } from './driver.ts';
import { Hand } from './hand.ts';
import { until } from './until.ts';

/** Runs in a page: counts its mouse events, and keeps the last ones for the traces of a failed test. */
const listenToMouse = `void (window.heard ??= (() => {
  const heard = { pointerdown: 0, pointerup: 0, isMeant: true, presses: [] };
  for (const type of ['pointerdown', 'pointerup', 'click'])
    addEventListener(type, ({ clientX, clientY, target }) => {
      heard[type] += 1;
      const { meant } = window;
      const isHit = () => meant.contains(target) || (target.closest('label') ?? target).contains(meant);
      if (type === 'pointerdown') heard.isMeant = !meant?.isConnected || isHit();
      heard.presses = [...heard.presses.slice(-8), [type, clientX, clientY, target.outerHTML?.slice(0, 120)]];
    }, true);
  return heard;
})())`;

const root = join(import.meta.dirname, '../..');

interface PetAtStart {
  speaks: boolean;
  /** The guide for new users is over. */
  isGuided: boolean;
  place: PetWindowState;
  /** Inner size of the page, which follows that of the window a little later. */
  size: [width: number, height: number];
  /** Milliseconds since the page began to load. */
  age: number;
}

/** After this time, the words of the start are over. A busy machine may need as long for its first look. */
const greetedMs = 20_000;

/** The running application, with what a user can do. */
export class Pet {
  readonly screen: VirtualScreen;
  readonly hand: Hand;
  readonly #program: string;
  readonly #environment: Record<string, string>;
  #driver: Driver | undefined;
  #process: { child: ChildProcessByStdio<null, Readable, Readable>; ended: Promise<number | null> } | undefined;
  #said = '';

  constructor(screen: VirtualScreen, environment: Record<string, string>, program?: string, density = 1) {
    this.screen = screen;
    this.#program = join(root, program ?? 'out/main/index.js');
    this.hand = new Hand(screen.environment, density);
    // Only other builds fetch plugins, also when this release has keys for that.
    this.#environment = { ...(!program && { VANTREL_E2E_BUNDLED_FIRST_PARTY_PLUGINS: '1' }), ...environment };
  }

  get pid(): number {
    return this.#process?.child.pid ?? 0;
  }

  /** Output of the application, with its errors. */
  get said(): string {
    return this.#said;
  }

  /** Starts the application and waits for the pet's window. A second start finds the data of the first. */
  async start(): Promise<void> {
    const socket = join(this.screen.runtime, 'driver');
    await rm(socket, { force: true });
    // With this the system ends the application when the test is killed.
    const child = spawn('setpriv', ['--pdeathsig', 'KILL', 'node', this.#program], {
      env: { ...this.screen.environment, ...this.#environment, VANTREL_E2E_DRIVER: socket },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (this.#said += text));
    const ended = new Promise<number | null>((resolve) => child.once('close', resolve));
    this.#process = { child, ended };
    this.#driver = await until('the application to answer', async () => {
      if (child.exitCode !== null) throw new Error(`The application ended at once:\n${this.#said}`);
      return Driver.connect(socket).catch(() => null);
    });
    await this.window('pet');
  }

  /** Quits as a user does, and returns the exit code. */
  async quit(): Promise<number | null> {
    await this.#call.call('quit', {});
    return this.ended();
  }

  /** Waits until the application has ended by itself, and returns the exit code. */
  async ended(): Promise<number | null> {
    const code = await this.#process?.ended;
    this.#process = undefined;
    this.#driver?.close();
    return code ?? null;
  }

  /** From now on nobody reads what it prints. */
  closeTerminal(): void {
    this.#process?.child.stdout.destroy();
    this.#process?.child.stderr.destroy();
  }

  /** Kills it, whatever state it is in. */
  async end(): Promise<void> {
    this.#process?.child.kill('SIGKILL');
    await this.ended();
  }

  /** Whether a window of this kind is on the screen. */
  async shows(role: string): Promise<boolean> {
    const windows = await this.#call.call('windows', {});
    return windows.some((window) => window.role === role && window.visible);
  }

  /** Waits until a window of this kind is on the screen. */
  async window(role: string): Promise<AppWindow> {
    await until(`a ${role} window`, () => this.shows(role));
    const window = new AppWindow(role, this.#call, this.hand);
    await window.evaluate(listenToMouse).catch(() => {});
    return window;
  }

  /** Closes everything that the pet says after its start, and waits until its window is small again. */
  async hush(): Promise<void> {
    const window = await this.window('pet');
    let hasSpoken = false;
    await until('the pet to be quiet', async () => {
      const { speaks, isGuided, place, size, age } = await window.evaluate<PetAtStart>(`(async () => {
        const close = document.querySelector('.bubble-close');
        close?.click();
        // The window shrinks a moment after the last bubble.
        if (!close) await new Promise((pass) => setTimeout(pass, 200));
        const guides = Object.values(await api.getPetGuideState());
        return {
          speaks: (close ?? document.querySelector('.bubble-close')) !== null,
          isGuided: guides.every((version) => version > 0),
          place: await api.getPetWindowState(),
          size: [innerWidth, innerHeight],
          age: performance.now(),
        };
      })()`);
      hasSpoken ||= speaks || age > greetedMs;
      const { width, height } = await window.bounds();
      const isSmall = place.layout === 'compact' && size[0] === width && size[1] === height;
      // Docked at an edge of the screen, it says nothing, so there is nothing to wait for.
      return !speaks && isSmall && (place.edge !== 'free' || (hasSpoken && isGuided));
    });
  }

  /** Presses an item of the tray's menu. */
  async chooseInTray(label: string): Promise<void> {
    await until(`"${label}" in the tray's menu`, () => this.#call.call('chooseMenu', { menu: 'tray', label }));
  }

  /** Opens the settings from the tray, and clicks these tabs one after the other. */
  async openSettings(...tabs: string[]): Promise<AppWindow> {
    await this.chooseInTray('Settings…');
    const settings = await this.window('settings');
    for (const tab of tabs) await settings.click(tab);
    return settings;
  }

  /** Chooses an item of the open context menu, with the keyboard. */
  async chooseInMenu(label: string): Promise<void> {
    const labels = await until(`"${label}" in the menu`, async () => {
      const entries = (await this.shown()).contextMenu.flatMap((entry) => ('label' in entry ? entry.label : []));
      return entries.includes(label) && entries;
    });
    await until('the menu to stand there', async () => {
      const windows = await this.#call.call('windows', {});
      return (await this.hand.countWindows('vantrel-pal')) > windows.filter(({ visible }) => visible).length;
    });
    await this.hand.key(...Array<string>(labels.indexOf(label) + 1).fill('Down'), 'Return');
  }

  /** Sets the answer to the next dialog: the index of a button, a path, or null for cancel. */
  async answerDialog(answer: DialogAnswer): Promise<void> {
    await this.#call.call('answerDialog', { answer });
  }

  /** Dialogs, notifications, opened links and the like since the last call. */
  shown(): Promise<Shown> {
    return this.#call.call('shown', {});
  }

  async emit(event: DriverEvent): Promise<void> {
    await this.#call.call('emit', { event });
  }

  /** Saves a picture of the screen, the state of the pages and the logs of a failed test in `out/failed`. */
  async leaveTraces(name: string): Promise<void> {
    const folder = join(root, 'out/failed', name.replace(/[^\p{L}\p{N}]+/gu, '-').slice(0, 60));
    await mkdir(folder, { recursive: true });
    await this.screen.savePicture(join(folder, 'screen.png'));
    await writeFile(join(folder, 'application.log'), this.#said);
    await cp(join(this.screen.userData, 'logs'), join(folder, 'logs'), { recursive: true }).catch(() => {});
    // A hanging application does not answer.
    const state = await Promise.race([this.#describe().catch(String), sleep(5000, 'no answer')]);
    await writeFile(join(folder, 'state.json'), JSON.stringify(state, null, 2));
    console.error(`See ${folder}\n${this.#said.slice(-2000)}`);
  }

  async #describe(): Promise<unknown> {
    const windows = await this.#call.call('windows', {});
    const look = `({
      pet: { ...document.querySelector('.pet-root')?.dataset },
      size: [innerWidth, innerHeight],
      url: location.href,
      text: document.body.innerText,
      presses: window.heard?.presses,
      fields: [...document.querySelectorAll('input, textarea')].map(({ value }) => value),
    })`;
    const pages = windows.map(({ id }) => this.#call.call('evaluate', { window: id, expression: look }).catch(String));
    return { windows, pages: await Promise.all(pages) };
  }

  get #call(): Driver {
    if (!this.#driver) throw new Error('The application is not running');
    return this.#driver;
  }
}

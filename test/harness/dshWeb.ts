/*
 * Runs the agent's web server on a port of its own with a fake model provider behind it, and gives
 * tests one interface to the small pet in either of two settings. With real agents, a headless
 * browser loads the page and clicks through it. Otherwise the pet's own code runs in the test
 * process and talks to the server by `fetch`. The server has to be started with `serve` before a
 * page is opened.
 */
import { spawn } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { describeStatus } from '../../src/renderer/src/dshPet/overlayStatus.ts';
import { Memory } from '../../src/renderer/src/dshPet/preferences.ts';
import { SmallPet } from '../../src/renderer/src/dshPet/smallPet.ts';
import { petTexts } from '../../src/renderer/src/dshPet/texts.ts';
import { systemClock } from '../../src/shared/clock.ts';
import { startFakeProvider } from '../fakes/provider.ts';
import { areAgentsReal, findDsh } from './agentTools.ts';
import { Browser } from './browser.ts';
import type { Pet } from './pet.ts';
import { until } from './until.ts';

/** A page of DeepSeek Harness with the small pet in it. */
export interface DshPage {
  /** Gives the agent a prompt. */
  ask(prompt: string): Promise<void>;
  /** Waits until the small pet shows this status. */
  see(state: string): Promise<unknown>;
  celebrate(): Promise<void>;
  close(): void;
}

/**
 * Port 0 makes the system choose. The server is closed before the number is handed on, because the
 * program under test must listen there itself.
 */
async function findFreePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}

/** DeepSeek Harness on a free port, beside one that the user may be running. */
export async function prepareDsh() {
  const { command, path } = findDsh();
  const port = await findFreePort();
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  const url = `http://127.0.0.1:${port}`;

  /** For the pet, to find it. */
  const environment = { PATH: path, VANTREL_E2E_DSH_COMMAND: command, VANTREL_E2E_DSH_PORT: String(port) };

  /** Starts it as a user does in a terminal. Returns a function that ends it. */
  const serve = async ({ screen }: Pet): Promise<() => Promise<unknown>> => {
    // The given environment replaces that of the test process instead of adding to it, so the
    // program sees only the screen's variables and those named here. `PATH` stands after the
    // spread to win over the screen's.
    const program = spawn(command, ['web', '--no-open', '--port', String(port)], {
      env: {
        ...screen.environment,
        PATH: path,
        // Where a pet under test reads events, instead of the folders of the user's pet.
        VANTREL_AGENT_RUNTIME_OUTBOX: join(screen.userData, 'agent-runtime-outbox'),
        VANTREL_DSH_BRIDGE_TOKEN_PATH: join(screen.userData, 'agent-runtime-home/.vantrel-pal/agent-runtime-dsh-token'),
        DEEPSEEK_BASE_URL: provider.url,
        DEEPSEEK_API_KEY: 'near',
      },
      stdio: 'ignore',
    });
    // The promise is made at the start, so `end` can be called by a test and again when the test
    // finishes: both get the same one.
    const ended = new Promise((resolve) => program.once('close', resolve));
    const end = () => {
      program.kill();
      return ended;
    };
    onTestFinished(() => void end());
    // While nothing listens, `fetch` rejects and becomes null, which keeps the wait going. Any
    // response ends it, whatever its status.
    await until('DeepSeek Harness', () => fetch(url).catch(() => null));
    return end;
  };
  return { environment, serve, openPage: () => (areAgentsReal ? openInBrowser(url) : openBarePage(url)) };
}

async function openInBrowser(url: string): Promise<DshPage> {
  const browser = await Browser.start();
  onTestFinished(() => browser.close());
  const page = await browser.open(url);
  return {
    async ask(prompt) {
      // Goes through the steps before the first prompt in this order. Each click waits for its
      // label, so the next step may take a while to appear.
      for (const label of ['Continue', 'Choose workspace', 'Desktop', 'Open']) await page.click(label);
      // Focuses the field on every try, and is content only when the placeholder begins with
      // "Describe". The text that follows goes to whatever has the focus.
      await until('a place to write', () =>
        page.evaluate<boolean>(`(() => {
          const field = document.querySelector('textarea:not([disabled])');
          field?.focus();
          return field?.placeholder.startsWith('Describe') ?? false;
        })()`),
      );
      await page.type(prompt);
      await page.pressEnter();
    },
    see: (state) =>
      until(state, () => {
        // Compares the whole label, so the state must be complete: "Pet is nearby · Done" is
        // looked for as "Vantrel Pal · Pet is nearby · Done".
        const label = JSON.stringify(`Vantrel Pal · ${state}`);
        return page.evaluate<boolean>(`document.querySelector('.vantrelPalToggle')?.ariaLabel === ${label}`);
      }),
    async celebrate() {
      // Finds the toggle by its full label, so this gets on only while the pet shows that status.
      await page.click('Vantrel Pal · Pet is nearby · Done');
      await page.click('Celebrate');
    },
    close: () => browser.close(),
  };
}

/** With the stand-in there is no page: the small pet runs here, without being drawn. */
async function openBarePage(url: string): Promise<DshPage> {
  // A subscription that never reports anything: it ignores its listener and returns a function
  // that does nothing.
  const never = () => () => {};
  const pet = new SmallPet({
    clock: systemClock,
    // The pet asks for paths, as it would in a page. Outside a page `fetch` needs a full address,
    // so the server's is put in front.
    fetch: (path, request) => fetch(`${url}${path}`, request),
    memory: new Memory(() => {
      throw new Error('No storage');
    }),
    random: Math.random,
    newId: () => crypto.randomUUID(),
    language: () => 'en',
    isPageVisible: () => true,
    hasFocus: () => true,
    onVisibility: never,
    onInteraction: never,
  });
  const close = pet.start();
  onTestFinished(close);
  return {
    async ask(prompt) {
      // Plays a whole turn without an agent. The index becomes `seq`, so the events run from 0 to
      // 4 in this order, all with the same data and session.
      const kinds = ['turn/start', 'user/message', 'step/start', 'step/end', 'turn/end'];
      const data = { turn: 1, text: prompt, reason: { kind: 'completed' } };
      const events = kinds.map((type, seq) => ({ type, seq, time: Date.now(), data }));
      await fetch(url, { method: 'POST', body: JSON.stringify({ session: { id: 'one' }, events }) });
    },
    // Works out the English status text from the pet's state, as no label is drawn. `state` must
    // equal it in full.
    see: (state) => until(state, () => describeStatus(pet.state.status, petTexts.en, false) === state),
    celebrate: () => pet.play('celebrate'),
    close,
  };
}

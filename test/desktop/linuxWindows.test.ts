import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startVirtualScreen, type VirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { Desktop, DesktopWindow, Point, Rectangle } from '../../src/shell/desktop.ts';
import { createLinuxDesktop } from '../../src/shell/linux/index.ts';
import { Hand } from '../harness/hand.ts';
import { programsOf } from '../harness/programsOf.ts';
import { until } from '../harness/until.ts';

/** Like a display at 150 %, or large text. */
const density = 1.5;
const small = { x: 400, y: 300, width: 320, height: 220 };
const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
let screen: VirtualScreen;
let desktop: Desktop;
let window: DesktopWindow;

beforeAll(async () => {
  screen = await startVirtualScreen({ width: 1280 * density, height: 800 * density });
  Object.assign(process.env, screen.environment, { GDK_DPI_SCALE: String(density) });
  desktop = createLinuxDesktop({ appPath: join(import.meta.dirname, '../..'), pages: import.meta.dirname });
  await desktop.app.whenReady();
  const bridge = join(import.meta.dirname, 'steadyBridge.js');
  window = desktop.windows.create({ role: 'trial', bridge, title: 'Trial', frame: false, transparent: true, ...small });
  await window.page.loadFile('trial.html');
  window.showInactive();
  await until('the square', async () => (await seen()) === '480,330');
});
afterAll(async () => {
  await screen?.close();
  process.exitCode = undefined;
});

/** Position of the red square on the screen. */
async function seen(): Promise<string> {
  const { width, pixels } = await screen.look();
  for (let at = 0; at < pixels.length; at += 3) {
    const isRed = pixels[at]! > 200 && pixels[at + 1]! < 60 && pixels[at + 2]! < 60;
    if (isRed) return `${((at / 3) % width) / density},${Math.floor(at / 3 / width) / density}`;
  }
  return 'nowhere';
}

async function pixelAt({ x, y }: Point): Promise<string> {
  const { width, pixels } = await screen.look();
  const at = density * (y * width + x) * 3;
  return Buffer.from(pixels.subarray(at, at + 3)).toString('hex');
}

test('what a window shows stands still while the window grows and shrinks around it', async () => {
  const places = new Set<string>();
  let watching = true;
  const watch = (async () => {
    while (watching) places.add(await seen());
  })();
  const { bounds } = desktop.screen.getPrimaryDisplay();
  const larger: Rectangle[] = [{ ...small, y: 81, height: 440 }, { ...small, x: 280, width: 440 }, bounds];
  for (const each of larger.flatMap((one) => [one, small])) {
    window.setBounds(each);
    window.page.send('window stands at', each.x, each.y);
    await sleep(400);
  }
  // Large and small again at once, before the first change is drawn.
  for (const each of [bounds, small]) {
    window.setBounds(each);
    window.page.send('window stands at', each.x, each.y);
  }
  await sleep(400);
  watching = false;
  await watch;
  expect([...places]).toEqual(['480,330']);
});

test('a window that changed its size while it was hidden comes back with everything at its place', async () => {
  const grown = { ...small, y: 81, height: 439 };
  const become = (bounds: Rectangle) => {
    window.setBounds(bounds);
    window.page.send('window stands at', bounds.x, bounds.y);
  };
  onTestFinished(() => become(small));
  for (const [before, after] of [
    [grown, small],
    [small, grown],
  ] as const) {
    become(before);
    await sleep(400);
    window.hide();
    await until('the window to go', async () => (await seen()) === 'nowhere');
    become(after);
    window.showInactive();
    const places = new Set<string>();
    for (const end = Date.now() + 600; Date.now() < end || !places.size; ) {
      places.add(await seen());
      places.delete('nowhere');
    }
    expect([...places]).toEqual(['480,330']);
  }
});

test('a window of the upper level lies above one of the lower level, whichever was shown last', async () => {
  const plain = join(import.meta.dirname, 'trialBridge.js');
  const lower = desktop.windows.create({ role: 'lower', bridge: plain, title: 'Lower', frame: false, ...small });
  lower.setAlwaysOnTop(true, 'floating');
  window.setAlwaysOnTop(true, 'screen-saver');
  await lower.page.loadFile('trial.html');
  for (let times = 0; times < 2; times++) {
    lower.showInactive();
    await until('the lower window to be there', async () => (await pixelAt({ x: 410, y: 310 })) === 'ffffff');
    await until('the upper window to lie on it', async () => (await seen()) === '480,330');
    lower.hide();
    await until('the lower window to go', async () => (await pixelAt({ x: 410, y: 310 })) !== 'ffffff');
  }
  lower.destroy();
});

test('a window on all workspaces is on the next one too, also after it was hidden', async () => {
  const hand = new Hand(screen.environment);
  onTestFinished(() => hand.goToWorkspace(0));
  window.setVisibleOnAllWorkspaces(true);
  for (const workspace of [1, 0, 2]) {
    await hand.goToWorkspace(workspace);
    // If it stayed on the old workspace, it would disappear a moment later.
    await sleep(300);
    expect(await seen()).toBe('480,330');
    window.hide();
    await until('the window to go', async () => (await seen()) === 'nowhere');
    window.showInactive();
    await until('the window to come back', async () => (await seen()) === '480,330');
  }
});

test('a page that died on its way can be sent for again', async () => {
  const asked = Promise.withResolvers<void>();
  let visits = 0;
  const server = createServer((_, response) => {
    visits += 1;
    if (visits > 1) response.end('<p>Here I am');
    asked.resolve();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  const others = programsOf({ screen }, /^WebKitWeb/);
  const bridge = join(import.meta.dirname, 'steadyBridge.js');
  const late = desktop.windows.create({ role: 'trial', bridge, title: 'Late', ...small });
  late.page.on('render-process-gone', () => late.page.reload());
  const loaded = new Promise<void>((resolve) => late.page.on('did-finish-load', () => resolve()));
  late.page.loadURL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`).catch(() => {});
  await asked.promise;
  const own = programsOf({ screen }, /^WebKitWeb/).filter((program) => !others.includes(program));
  for (const program of own) process.kill(Number(program), 'SIGKILL');
  await loaded;
  late.close();
});

test('a closed window leaves no process behind, and the next one has all that it needs', async () => {
  const processes = () => programsOf({ screen }, /^(bwrap|xdg-dbus-proxy|WebKitWeb)/);
  for (let times = 0; times < 2; times++) {
    const others = processes();
    const bridge = join(import.meta.dirname, 'trialBridge.js');
    const other = desktop.windows.create({ role: 'other', bridge, title: 'Other', ...small });
    await other.page.loadFile('trial.html');
    other.showInactive();
    const own = processes().filter((each) => !others.includes(each));
    expect(own).not.toEqual([]);
    other.close();
    await until('its processes to end', () => !processes().some((each) => own.includes(each)));
  }
});

test('a window ends where the hand has pulled it, also when the application was busy meanwhile', async () => {
  const hand = new Hand(screen.environment, density);
  const grip = { x: 500, y: 350 };
  // As far as the edge of the screen: some window managers let no window leave it.
  const away = { x: 1060, y: 500 };
  const pulls: Point[] = [];
  const off = desktop.ipc.on('pulled to', (_, x, y) => pulls.push({ x: Number(x), y: Number(y) }));
  for (const [from, to] of [
    [grip, away],
    [away, grip],
  ] as const) {
    await hand.move(from);
    await hand.press();
    await hand.move(to);
    // Moves the window only now. That can send new pointer events to the page, which are followed too.
    for (let round = 0; round < 3; round++) {
      await sleep(100);
      for (const { x, y } of pulls.splice(0)) window.setPosition(small.x + x - grip.x, small.y + y - grip.y);
    }
    await hand.release();
    await until('the window to arrive', async () => (await seen()) === `${to.x - 20},${to.y - 20}`);
  }
  off();
});

test('a file is saved among the documents under its whole name, and replaces another only after a question', async () => {
  const hand = new Hand(screen.environment, density);
  await writeFile(join(screen.home, 'talk.md'), '');
  let path: string | null = null;
  const filters = [{ name: 'Markdown', extensions: ['md'] }];
  const saved = desktop.dialog.showSaveDialog(null, { title: 'Keep it', defaultPath: 'notes.md', filters });
  void saved.then((chosen) => (path = chosen));
  await hand.takeUp('Keep it');
  const dialog = await until('the dialog to hear the keyboard', () => hand.heldWindow());
  await hand.key('ctrl+a');
  await hand.type('talk');
  await hand.key('Return');
  await until('the question', async () => ![null, dialog].includes(await hand.heldWindow()));
  expect(path).toBe(null);
  // The question has the focus a little before it reacts to keys.
  await until('the answer', async () => path ?? (await hand.key('Return')));
  expect(path).toBe(join(screen.home, 'talk.md'));
});

test('windows come back when the desktop host dies, until it dies again and again', async () => {
  const host = () => execFileSync('pgrep', ['-P', String(process.pid), 'gjs'], { encoding: 'utf8' }).trim();
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  const closed = vi.fn();
  window.on('closed', closed);
  for (let deaths = 0; deaths < 2; deaths++) {
    process.kill(Number(host()), 'SIGKILL');
    await until('the window to go', async () => (await seen()) === 'nowhere');
    await until('the window to come back', async () => (await seen()) === '480,330');
  }
  expect([closed.mock.calls, exit.mock.calls]).toEqual([[], []]);
  process.kill(Number(host()), 'SIGKILL');
  await until('the application to give up', () => exit.mock.calls.length > 0);
  expect(exit).toHaveBeenCalledWith(1);
  expect(complaint).toHaveBeenCalledWith(expect.stringContaining('three times'));
});

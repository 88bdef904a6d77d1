/*
 * Tries the extension and the shell integration in a real VS Code, which runs as a server and is
 * operated through a browser. Each test makes a temporary home, installs through an adapter, and
 * only then opens the project, so that VS Code finds everything in place when it starts. Keys and
 * typed commands go in through the page. Results come back either as event files in the outbox or
 * as marks in the page. Nearly every step waits with `until`, since nothing tells when VS Code is
 * ready.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { root } from '../../scripts/setup.mjs';
import { ApplicationRuntimeEventSchema } from '../../src/main/applicationRuntime/events.ts';
import { TerminalAdapter } from '../../src/main/applicationRuntime/terminalAdapter.ts';
import { VscodeAdapter } from '../../src/main/applicationRuntime/vscodeAdapter.ts';
import { OutsideTools } from '../../src/main/base/outsideTools.ts';
import { Browser } from '../../test/harness/browser.ts';
import { until } from '../../test/harness/until.ts';

const command = process.env.VANTREL_REAL_VSCODE ?? '';

function newHome() {
  const home = mkdtempSync(join(tmpdir(), 'vscode-'));
  // Vitest runs these callbacks in reverse order, so the home goes last, after the browser, the
  // server and the tools have ended. The retries help when a file in it is still busy.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const folders = {
    outbox: join(home, '.vantrel-pal/application-runtime-outbox'),
    userDataDirectory: join(home, 'data'),
    extensionsDirectory: join(home, 'extensions'),
    project: join(home, 'project'),
  };
  for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true });
  // Programs started with this environment keep their files in the temporary home too.
  const environment = { ...process.env, HOME: home };
  const tools = new OutsideTools({ environment });
  onTestFinished(() => tools.close());
  return { home, environment, tools, ...folders };
}
type Home = ReturnType<typeof newHome>;

/** Opens the project in a VS Code that is served to a browser. */
async function openProject({ home, userDataDirectory, extensionsDirectory, project }: Home, settings: object) {
  mkdirSync(join(userDataDirectory, 'User'), { recursive: true });
  // With workspace trust on, VS Code would ask about the folder before it runs tasks from it. A
  // test's own settings come last and win.
  const all = { 'workbench.startupEditor': 'none', 'security.workspace.trust.enabled': false, ...settings };
  writeFileSync(join(userDataDirectory, 'User/settings.json'), JSON.stringify(all));
  const address = await serve(home, ['--user-data-dir', userDataDirectory, '--extensions-dir', extensionsDirectory]);
  const browser = await Browser.start();
  onTestFinished(() => browser.close());
  const page = await browser.open(`${address}/?folder=${project}`);
  const see = (what: string, expression: string) =>
    until(what, () => page.evaluate<boolean>(expression), { patience: 60_000 });
  // Presses a function key. Their key codes follow one another from F1 at 112, so F5 is 111 + 5 =
  // 116.
  const press = async (number: number) => {
    const key = { key: `F${number}`, code: `F${number}`, windowsVirtualKeyCode: 111 + number };
    for (const type of ['keyDown', 'keyUp']) await page.send('Input.dispatchKeyEvent', { type, ...key });
  };
  // Looks for the text anywhere in the list. It is put between single quotes in the expression, so
  // a choice must not contain one.
  const offers = (choice: string) =>
    page.evaluate<boolean>(`!!document.querySelector('.quick-input-list')?.textContent.includes('${choice}')`);
  /** Chooses from the command palette, and answers the questions that follow. */
  const choose = async (command: string, ...answers: string[]) => {
    // While VS Code starts, it hears no keys at first, and whatever it opens closes the list again.
    const soon = (ask: () => Promise<boolean>) => until(command, ask, { patience: 5000 }).catch(() => false);
    // One attempt: open the palette, type, and see whether the command is offered. False makes the
    // `until` below start again from F1, which is why `soon` turns a timeout into false instead of
    // throwing.
    const find = async () => {
      await press(1);
      // Having the focus matters, not just being visible, because the text is typed into whatever
      // has it.
      const isOpen = `!!document.activeElement?.closest('.quick-input-widget')`;
      if (!(await soon(() => page.evaluate<boolean>(isOpen)))) return false;
      await page.type(command);
      return soon(() => offers(command));
    };
    await until(command, find, { patience: 60_000 });
    await page.pressEnter();
    for (const answer of answers) {
      // The question appears some time after the command was chosen. Enter pressed before that
      // would answer nothing.
      await until(answer, () => offers(answer));
      await page.pressEnter();
    }
  };
  return { page, see, press, choose };
}

/** Resolves to its address. */
async function serve(home: string, profile: string[]): Promise<string> {
  // Port 0 lets the system pick a free one. Which one it was is read from the output below.
  const given = ['--auth=none', '--bind-addr=127.0.0.1:0', '--disable-telemetry', '--disable-update-check'];
  // Temporary files of the server are removed together with the home.
  const env = { ...process.env, HOME: home, TMPDIR: home };
  // In a process group of its own, by which its child processes are ended too.
  const server = spawn(command, [...profile, ...given], { env, detached: true });
  // Gathers both streams in one text, as the address may arrive on either and in pieces.
  let said = '';
  for (const stream of [server.stdout, server.stderr]) stream.on('data', (text) => (said += text));
  const ended = new Promise((resolve) => server.on('close', resolve));
  onTestFinished(async () => {
    // A negative number addresses the whole process group rather than one process.
    process.kill(-(server.pid ?? 0));
    // Otherwise the server could still be writing to the home while it is removed.
    await ended;
  });
  // Gives undefined until the address has been printed, and `until` goes on asking.
  return until('VS Code', () => /http:\/\/127\.0\.0\.1:\d+/.exec(said)?.[0]);
}

test('the real VS Code takes the extension, which tells of tasks and debugging, and gives it back', async () => {
  const home = newHome();
  const { outbox, project } = home;
  // The spread adds the tools, the environment and the folders. `openProject` uses the same
  // extensions folder, so the server loads what the adapter has installed.
  const adapter = new VscodeAdapter({
    resource: join(root, 'resources/vscode-extension/vantrel-pal-vscode-0.1.0.vsix'),
    integrationDirectory: join(home.home, 'own'),
    homeDirectory: home.home,
    platform: 'linux',
    command,
    ...home,
  });
  expect(await adapter.invoke('install')).toMatchObject({
    integration: 'installed',
    installedExtensionVersion: '0.1.0',
  });
  await adapter.invoke('self-test');

  // The different durations fix the order of the ends: after about 1, 4 and 7 seconds. Exit code 3
  // counts as failed, and 130 lies between 128 and 159, so it counts as cancelled. The last one
  // runs until the test terminates it.
  const runs = {
    succeeded: 'sleep 1',
    failed: 'sleep 4; exit 3',
    cancelled: 'sleep 7; exit 130',
    stopped: 'sleep 600',
  };
  const tasks = Object.entries(runs).map(([label, command]) => {
    // All four start by themselves when the project is opened, provided that the setting
    // `task.allowAutomaticTasks` permits it.
    return { label, command, type: 'shell', runOptions: { runOn: 'folderOpen' } };
  });
  const program = { name: 'program', type: 'node', request: 'launch', program: join(project, 'program.js') };
  // Ends by itself after half a second, and the debug session with it.
  writeFileSync(join(project, 'program.js'), 'setTimeout(() => {}, 500)');
  mkdirSync(join(project, '.vscode'));
  writeFileSync(join(project, '.vscode/launch.json'), JSON.stringify({ version: '0.2.0', configurations: [program] }));
  writeFileSync(join(project, '.vscode/tasks.json'), JSON.stringify({ version: '2.0.0', tasks }));

  // Comes after the files above are written, since opening the folder is what starts the tasks.
  const { press, choose } = await openProject(home, { 'task.allowAutomaticTasks': 'on' });
  // Read again at each call, while VS Code is still running. Heartbeats are left out because their
  // number depends on how long the test takes.
  const events = () =>
    readdirSync(outbox)
      .filter((name) => name.endsWith('.json'))
      .map((name) => ApplicationRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outbox, name), 'utf8'))))
      .filter(({ type }) => type !== 'runtime.heartbeat')
      .sort((one, other) => one.sequence - other.sequence);
  // Only events that end something have an outcome, so starts do not count.
  const haveEnded = (count: number) => events().filter(({ outcome }) => outcome).length === count;
  await until('the ends of three tasks', () => haveEnded(3), { patience: 180_000 });
  // By now the other three have ended. VS Code asks which task to terminate and gets the label.
  await choose('Tasks: Terminate Task', 'stopped');
  await until('the end of the task that was stopped', () => haveEnded(4));
  // Its debugger makes a session of its own for each process.
  await press(5);
  await until('the end of debugging', () => events().at(-1)?.type === 'debug.ended', { patience: 90_000 });
  // The starts come first because even the shortest task sleeps for a second. The second
  // `task.cancelled` is the terminated one.
  expect(events().map(({ type }) => type)).toEqual([
    'runtime.connected',
    ...Array(4).fill('task.started'),
    ...['task.succeeded', 'task.failed', 'task.cancelled', 'task.cancelled'],
    ...['debug.started', 'debug.ended'],
  ]);
  expect(events()[0]?.source).toMatchObject({ application: 'vscode', extensionVersion: '0.1.0' });

  expect(await adapter.invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
}, 300_000);

test('the terminal marks what has ended, and how, also where the shell is linked', async () => {
  const home = newHome();
  const shell = new TerminalAdapter({
    resource: join(root, 'resources/shell-integration'),
    homeDirectory: home.home,
    outboxDirectory: home.outbox,
    platform: 'linux',
    environment: { SHELL: '/bin/bash' },
    tools: home.tools,
  });
  // Has to precede the terminal, because a shell reads its startup files only when it starts.
  await shell.invoke('install');
  // The terminal must open the same shell that the adapter has linked.
  const { page, see, choose } = await openProject(home, { 'terminal.integrated.defaultProfile.linux': 'bash' });
  await choose('Terminal: Create New Terminal');
  await see('the terminal', `!!document.activeElement?.closest('.terminal.xterm')`);
  // Evaluated in the page. Gives the kinds of all marks in order, such as
  // `success,error,incomplete`.
  const marks = `[...document.querySelectorAll('.terminal-command-decoration')].map(({ className }) =>
    /decoration-(success|error|incomplete)/.exec(className)[1]).join()`;
  // The empty prompt has a mark too.
  const seen = ['incomplete'];
  for (const [command, mark] of [
    ['true', 'success'],
    ['false', 'error'],
    ['sleep 1', 'success'],
  ] as const) {
    // An array in a template is joined with commas, just like the marks. Waiting for the new
    // prompt keeps the next command from being typed into one that is still running.
    await see(`the prompt for "${command}"`, `${marks} === '${seen}'`);
    await page.type(command);
    await page.pressEnter();
    // The prompt's mark becomes that of the command, and a new prompt follows: `incomplete` turns
    // into `success,incomplete`, then into `success,error,incomplete`.
    seen.splice(-1, 1, mark, 'incomplete');
  }
  await see('the marks', `${marks} === '${seen}'`);
}, 300_000);

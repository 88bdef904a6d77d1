/*
 * Drives the QwenWork and WorkBuddy adapters through install, probe, self-test and uninstall in a
 * temporary home folder made for each test. The adapters write their marketplace under
 * `agent-runtime`; `callHooks` then runs the installed hook commands, the hook program leaves JSON
 * files in the outbox, and `told` reads them back as a list of events. QwenWork is reached by
 * running its command through `tools`, while the WorkBuddy tests work on its settings file and
 * pass in disks that fail or die on purpose. The hook program is bundled once, before the tests.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { areAgentsReal, findQwenWork } from '../../../test/harness/agentTools.ts';
import { callHooks } from '../../../test/harness/hookCalls.ts';
import { bundleHookProgram } from '../../../test/harness/hookProgram.ts';
import type { Disk } from '../base/disk.ts';
import { hastyDisk, MortalDisk } from '../base/mortalDisk.fixture.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import type { SoftwareProbe } from './adapter.ts';
import type { DesktopHookPluginGiven } from './desktopHookPlugin.ts';
import { AgentRuntimeEventSchema } from './events.ts';
import { hookCommand } from './hookCommand.ts';
import { parseDesktopPluginList, QwenWorkAdapter } from './qwenWorkAdapter.ts';
import { WorkBuddyAdapter } from './workBuddyAdapter.ts';

let program: string;
let home: string;
let environment: Record<string, string>;
let tools: OutsideTools;
beforeAll(async () => {
  program = await bundleHookProgram();
});
beforeEach(() => {
  // With the characters that break careless quoting in a shell.
  home = join(temporaryFolder(), "it's $HOME");
  mkdirSync(home);
  // Node refuses to start with an unknown option in NODE_OPTIONS, so hooks called with this
  // environment report events only if their command clears the variable. The tools below get it
  // emptied, since they must start.
  environment = { PATH: process.env.PATH ?? '', HOME: home, NODE_OPTIONS: '--no-such-option' };
  tools = new OutsideTools({ environment: { ...environment, NODE_OPTIONS: '' } });
});
afterEach(() => {
  tools.close();
});

const outbox = () => join(home, 'outbox');
/**
 * The platform is fixed, so the tests get the same form of hook command wherever they run. A null
 * `command` also makes the version null, and `requireSoftware` then throws ENOENT.
 */
const given = (runtime: string, command: string | null) => ({
  home,
  marketplaceRoot: join(home, `agent-runtime/${runtime}-marketplace`),
  platform: 'linux' as const,
  runner: { executable: process.execPath, switches: { VANTREL_AGENT_RUNTIME_OUTBOX: outbox() } },
  readProgram: () => program,
  probeSoftware: async (): Promise<SoftwareProbe> => ({
    availability: command === null ? 'not_found' : 'detected',
    version: command && '5',
    command,
  }),
});
/** The real command is slow when it is offline. */
const patiently: Pick<OutsideTools, 'run'> = {
  // The time limit comes after `limits` and so replaces the adapter's own. `tools` is looked up at
  // each call, so adapters follow when `odd` replaces it.
  run: (command, words, limits) => tools.run(command, words, { ...limits, timeLimitMs: 120_000 }),
};
const qwenWork = (command: string | null, changes: Partial<DesktopHookPluginGiven> = {}) =>
  new QwenWorkAdapter({ ...given('qwenwork', command), tools: patiently, ...changes });
/**
 * The command only has to be non-null here, so that `requireSoftware` accepts the application as
 * found.
 */
const workBuddy = (disk: Disk = hastyDisk) => new WorkBuddyAdapter({ ...given('workbuddy', 'x'), disk });

const turn = ['SessionStart', 'UserPromptSubmit', 'PermissionRequest', 'PreToolUse', 'Stop', 'SessionEnd'];
const told = () => {
  const events = readdirSync(outbox()).map((name) =>
    AgentRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outbox(), name), 'utf8'))),
  );
  // The folder listing says nothing about the order of events, so they are sorted by their
  // sequence number.
  return events.sort((a, b) => a.sequence - b.sequence).map(({ source, type }) => `${source.surface} ${type}`);
};
/**
 * These answer the first five hooks of `turn` by position, for example PreToolUse after
 * PermissionRequest gives `approval.resolved`. The tests add `turn.ended` for SessionEnd.
 */
const steps = ['runtime.connected', 'turn.started', 'approval.requested', 'approval.resolved', 'turn.ready'];

test('QwenWork takes the plugin, runs its hooks, and gives it back', { timeout: 600_000 }, async () => {
  const command = findQwenWork();
  const ours = qwenWork(command);
  expect(await ours.install()).toEqual({ version: '5', connected: false });
  const plugin = await ours.probePlugin();
  // The version is written out here, so raising the plugin version means changing this line too.
  expect(plugin).toMatchObject({ integration: 'installed', installedVersion: '0.2.1' });

  // Asks the application's command directly, so that the result does not rest on the adapter's own
  // probe.
  const words = ['--config-dir', join(home, '.qwenworkcn'), 'plugins', 'list', '--json'];
  const list = () => tools.run(command, words, { timeLimitMs: 60_000, outputLimitBytes: 1_048_576 });
  const root = parseDesktopPluginList(await list())[0]?.installPath ?? '';
  const { hooks } = JSON.parse(readFileSync(join(root, 'hooks/hooks.json'), 'utf8'));
  // The hooks must print nothing, even while they report events.
  expect(await callHooks(hooks, turn, { ...environment, QODER_PLUGIN_ROOT: root })).toBe('');
  expect(told()).toEqual([...steps, 'turn.ended'].map((type) => `qwenwork_desktop ${type}`));

  await ours.uninstall();
  expect(parseDesktopPluginList(await list())).toEqual([]);
  expect(readdirSync(join(home, 'agent-runtime'))).toEqual([]);
  // Uninstalling again, with nothing left to remove, must not reject.
  await ours.uninstall();
});

test('without QwenWork there is nothing to link, nothing wrong and nothing to take back', async () => {
  // The first adapter finds no software at all. The second is told of a command whose file does
  // not exist, so it fails only when the command is run. Both must end in ENOENT on install.
  for (const ours of [qwenWork(null), qwenWork(join(home, 'gone'))]) {
    expect(await ours.probePlugin()).toMatchObject({ integration: 'not_configured' });
    await expect(ours.install()).rejects.toMatchObject({ code: 'ENOENT' });
    await ours.uninstall();
  }
});

test.skipIf(areAgentsReal)(
  'a plugin that QwenWork has switched off is switched on, and one that cannot reach the pet is told',
  async () => {
    // Hands the fake command its answers through an environment variable, which is why this test
    // is skipped with the real applications.
    const odd = (answers: object) => {
      tools = new OutsideTools({
        environment: { ...environment, NODE_OPTIONS: '', FAKE_QWENWORK: JSON.stringify(answers) },
      });
      return qwenWork(findQwenWork());
    };
    const ours = odd({ isOff: true });
    await ours.install();
    // Same home and same installed plugin, but a runner with another executable, so the probe must
    // not call it installed.
    const moved = qwenWork(findQwenWork(), { runner: { executable: '/elsewhere/pal', switches: {} } });
    const found = [await ours.probePlugin(), await moved.probePlugin()];
    expect(found.map(({ integration }) => integration)).toEqual(['installed', 'broken']);
    await expect(odd({ version: '0.1.0' }).install()).rejects.toThrow('QWENWORK_PLUGIN_INSTALL_NOT_VERIFIED');
    // This fake has no special answers, yet the self-test refuses: the failed install above must
    // leave nothing that passes as installed.
    await expect(odd({}).selfTest()).rejects.toThrow('QWENWORK_PLUGIN_INSTALL_NOT_VERIFIED');
  },
);

test('a list is found between other lines', () => {
  const entry = { id: 'a@b', version: '1', isEnabled: true, installPath: null };
  const list = JSON.stringify([{ id: 'a@b', version: '1', enabled: true }, { id: 5 }], null, 2);
  // Two of these contain a "[" before the list starts, one in a log prefix and one in a colour
  // code, so taking the first bracket as the start would fail.
  for (const around of ['', 'Hello', '[info] new version', '\u001b[31mHello\u001b[0m']) {
    expect(parseDesktopPluginList(`${around}\n${list}\n${around}`)).toEqual([entry]);
  }
  expect(['[]', '[info]', 'none', ''].flatMap(parseDesktopPluginList)).toEqual([]);
});

const settingsPath = () => join(home, '.workbuddy/settings.json');
const read = () => readFileSync(settingsPath(), 'utf8');
const theirHook = (command: string) => ({ type: 'command', command });
/** Settings that the user has written. */
const theirs = `{"hooks": {"Stop": [{"matcher": "*", "hooks": [${JSON.stringify(theirHook('true'))}]}],
  "Own": [{"hooks": []}]}, "id": 12345678901234567890, "odd": [1.50, "\\u00e9"],
  "theme": "dark"}`;
function keep(text: string) {
  mkdirSync(join(home, '.workbuddy'), { recursive: true });
  writeFileSync(settingsPath(), text);
}
test('WorkBuddy runs our hooks beside those of its user, who gets his settings back', async () => {
  keep(theirs);
  const ours = workBuddy();
  await ours.install();
  // A repeated install must replace our hooks, not add them again: Stop has two groups below, the
  // user's one and ours.
  await ours.install();
  await ours.selfTest();
  const { hooks, ...others } = JSON.parse(read());
  expect(others).toEqual({ ...JSON.parse(theirs), hooks: undefined });
  expect(hooks.Stop).toHaveLength(2);
  expect(hooks.Stop[0]).toEqual(JSON.parse(theirs).hooks.Stop[0]);
  expect(await callHooks(hooks, turn, environment)).toBe('');
  expect(told()).toEqual([...steps, 'turn.ended'].map((type) => `workbuddy_desktop ${type}`));

  // The user has added a hook beside ours.
  hooks.SessionEnd[0].hooks.push(theirHook('date'));
  // Parsing and writing again already rounds the long `id`, so this round can only check the
  // hooks. The next one starts from the exact text.
  keep(JSON.stringify({ ...JSON.parse(theirs), hooks }));
  await ours.uninstall();
  expect(JSON.parse(read()).hooks).toEqual({
    ...JSON.parse(theirs).hooks,
    SessionEnd: [{ hooks: [theirHook('date')] }],
  });

  keep(theirs);
  await ours.install();
  await ours.uninstall();
  // Both sides round the long `id` to the same number, so this would pass even if the file now
  // held 12345678901234567000. The check of the raw text catches that.
  expect(JSON.parse(read())).toEqual(JSON.parse(theirs));
  // JavaScript cannot hold this number.
  expect(read()).toContain('12345678901234567890');
  expect(readdirSync(join(home, 'agent-runtime'))).toEqual([]);
  expect(await ours.probePlugin()).toMatchObject({ integration: 'not_configured' });
  await expect(ours.selfTest()).rejects.toThrow('WORKBUDDY_HOOK_INSTALL_NOT_VERIFIED');
});

test('a link that fails leaves the settings of WorkBuddy as they were, byte for byte', async () => {
  const failing: Disk = {
    ...hastyDisk,
    // Throws after the rename, when the new settings are already in place, so the adapter has to
    // undo them. Text without our hook passes, which lets the old settings be put back.
    rename(from, to) {
      hastyDisk.rename(from, to);
      if (to.endsWith('settings.json') && readFileSync(to, 'utf8').includes('lifecycle-hook')) throw new Error('Full');
    },
  };
  await expect(workBuddy(failing).install()).rejects.toThrow('Full');
  // There was no settings file before, so undoing means removing it, not leaving an empty one.
  expect([existsSync(settingsPath()), readdirSync(join(home, 'agent-runtime'))]).toEqual([false, []]);

  // The settings file is a symbolic link.
  keep('');
  rmSync(settingsPath());
  const elsewhere = join(home, 'dotfiles/settings.json');
  // The target is relative to the folder of the link and does not exist yet, nor does its folder.
  // Install has to create both.
  symlinkSync('../dotfiles/settings.json', settingsPath());
  await workBuddy().install();
  await workBuddy().uninstall();
  expect(readFileSync(elsewhere, 'utf8')).toBe('{}\n');
  writeFileSync(elsewhere, theirs);
  await expect(workBuddy(failing).install()).rejects.toThrow('Full');
  // The old text must be written through the link; a rename onto the link itself would replace it
  // with a plain file.
  expect([readFileSync(elsewhere, 'utf8'), lstatSync(settingsPath()).isSymbolicLink()]).toEqual([theirs, true]);

  // Blocks both ways back, removing the file and writing the old text, so the error must say that
  // the rollback failed instead of passing on "Full".
  const stuck: Disk = {
    ...failing,
    remove: () => {},
    write: (path, ...content) => {
      if (String(content[0]) === theirs) throw new Error('Fuller');
      hastyDisk.write(path, ...content);
    },
  };
  await expect(workBuddy(stuck).install()).rejects.toThrow('WORKBUDDY_HOOK_UPDATE_ROLLBACK_FAILED');
});

test('settings that cannot be understood stop everything', async () => {
  const ours = workBuddy();
  await ours.install();
  // Maps each settings text to a part of the expected message. The last one is the parser's own
  // error, which mentions JSON.
  const refusals = {
    '[]': 'WORKBUDDY_SETTINGS_INVALID',
    '{"hooks": {"Stop": {}}}': 'WORKBUDDY_HOOKS_INVALID',
    '{"a': 'JSON',
  };
  for (const [text, refusal] of Object.entries(refusals)) {
    keep(text);
    await expect(ours.install()).rejects.toThrow(refusal);
    await expect(ours.uninstall()).rejects.toThrow(refusal);
    // A refused call leaves the text untouched, and the probe answers "broken" instead of
    // rejecting.
    expect([read(), (await ours.probePlugin()).integration]).toEqual([text, 'broken']);
  }
  rmSync(settingsPath());
  mkdirSync(settingsPath());
  await expect(ours.uninstall()).rejects.toThrow('EISDIR');
  // The marketplace stays when the settings cannot be read, since hooks in them may still point to
  // it.
  expect(readdirSync(join(home, 'agent-runtime'))).toHaveLength(1);
});

test('killed at any moment, the pet leaves WorkBuddy as it was or linked, and hooks that trouble nobody', async () => {
  const script = join(home, 'agent-runtime/workbuddy-marketplace/plugins/vantrel-pal/scripts/lifecycle-hook.cjs');
  const start = async (isLinked: boolean) => {
    rmSync(join(home, 'agent-runtime'), { recursive: true, force: true });
    keep(theirs);
    if (isLinked) await workBuddy().install();
  };
  const cases = [
    { isLinked: false, act: 'install' },
    { isLinked: true, act: 'install' },
    { isLinked: true, act: 'uninstall' },
  ] as const;
  for (const { isLinked, act } of cases) {
    // Has no upper bound: it ends with the first round that the disk survives, so steps added to
    // install or uninstall are covered without a change here.
    for (let step = 0; ; step++) {
      await start(isLinked);
      const disk = new MortalDisk(step);
      await workBuddy(disk)
        [act]()
        .catch(() => {});
      // `hooks` keeps the state at the moment of the kill. More than one Stop group means that
      // ours was already linked, and only then must the self-test pass after `resume`.
      const { hooks, ...others } = JSON.parse(read());
      expect([hooks.Stop[0], others.theme]).toEqual([JSON.parse(theirs).hooks.Stop[0], 'dark']);
      // The hook command skips a missing program, but an incomplete one would fail.
      if (hooks.Stop.length > 1 && existsSync(script)) expect(readFileSync(script, 'utf8')).toContain(program);
      await workBuddy().resume();
      if (hooks.Stop.length > 1) await workBuddy().selfTest();
      // Whatever the kill left behind, a full install and uninstall must lead back to the user's
      // settings and an empty folder.
      await workBuddy().install();
      await workBuddy().uninstall();
      expect(JSON.parse(read())).toEqual(JSON.parse(theirs));
      expect(readdirSync(join(home, 'agent-runtime'))).toEqual([]);
      // Checked last, so the round in which nothing died goes through the same checks.
      if (!disk.isDead) break;
    }
  }
  await start(true);
  rmSync(script);
  // The settings still name the deleted script, and the hook must end without output.
  expect(await callHooks(JSON.parse(read()).hooks, ['Stop'], environment)).toBe('');
});

test('on Windows hooks run in its own shell', () => {
  const runner = { executable: "C:\\it's\\Pal.exe", switches: { RUN_AS_SCRIPT: '1' } };
  // Only the text is compared, so this runs on any system. PowerShell doubles a quote inside
  // single quotes, hence `it''s`, and the slash in `scripts/hook.cjs` becomes a backslash.
  expect(hookCommand(runner, { rootVariable: 'ROOT', inPlugin: 'scripts/hook.cjs' }, 'win32')).toBe(
    `if ((Test-Path -LiteralPath 'C:\\it''s\\Pal.exe') -and (Test-Path -LiteralPath "\${ROOT}\\scripts\\hook.cjs")) ` +
      `{ $env:NODE_OPTIONS=''; $env:RUN_AS_SCRIPT='1'; & 'C:\\it''s\\Pal.exe' "\${ROOT}\\scripts\\hook.cjs" }`,
  );
});

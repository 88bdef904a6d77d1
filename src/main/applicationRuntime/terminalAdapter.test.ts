import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { type ApplicationRuntimeEvent, ApplicationRuntimeEventSchema } from './events.ts';
import { endAllOf, typeInto } from './interactiveShell.fixture.ts';
import { type ShellKind, shellKinds } from './shellHook.ts';
import { TerminalAdapter, type TerminalAdapterGiven } from './terminalAdapter.ts';

const resource = join(import.meta.dirname, '../../../resources/shell-integration');
let home: string;
let outbox: string;
beforeEach(() => {
  home = join(temporaryFolder(), `it's a \\ "pwd" $& of BASH_COMMAND`);
  mkdirSync(home);
  outbox = join(home, 'outbox');
});

const adapterFor = (kind: ShellKind, changes: Partial<TerminalAdapterGiven> = {}) =>
  new TerminalAdapter({
    resource,
    homeDirectory: home,
    outboxDirectory: outbox,
    platform: 'linux',
    environment: { SHELL: kind === 'fish' ? '/usr/bin/fish' : `/bin/${kind}` },
    // Keeps the shells that the adapter starts from reading start-up files of this machine.
    tools: new OutsideTools({ environment: { ...process.env, HOME: home, ZDOTDIR: undefined } }),
    ...changes,
  });

const write = (name: string, content: string | Uint8Array) => {
  mkdirSync(dirname(join(home, name)), { recursive: true });
  writeFileSync(join(home, name), content);
};
const read = (name: string) => readFileSync(join(home, name), 'latin1');

const type = (kind: ShellKind, ...lines: string[]) => {
  onTestFinished(() => endAllOf(home));
  return typeInto(kind, home, lines);
};

const eventsOf = (): ApplicationRuntimeEvent[] =>
  readdirSync(outbox)
    .filter((name) => name.endsWith('.json'))
    .map((name) => ApplicationRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outbox, name), 'utf8'))))
    .sort((one, other) => one.sequence - other.sequence);

function changeHook(kind: ShellKind, change: (script: string) => string): void {
  const script = join(home, `.vantrel-pal/shell-integration-v1/vantrel-pal.${kind}`);
  writeFileSync(script, change(readFileSync(script, 'utf8')));
}
/** Sends a heartbeat every second instead of every 30. */
const quicken = (kind: ShellKind) => changeHook(kind, (script) => script.replaceAll(/\b30\b/g, '1'));

/** Start-up files with settings that would break a careless hook. */
const strangeStartups: Record<ShellKind, [name: string, text: string]> = {
  zsh: [
    '.zshrc',
    `setopt ksh_arrays sh_word_split no_unset all_export no_clobber; alias -g G='| grep'
alias mv='mv -i' cd=false local=false print=false emulate=false typeset=false; precmd() { (exit 9); }
chpwd() { echo $PWD; }`,
  ],
  bash: [
    '.bashrc',
    `set -uaC; shopt -s expand_aliases failglob; alias mv='mv -i' cd=false local=false printf=false trap=false case=false
PROMPT_COMMAND='(exit 9)'`,
  ],
  fish: ['.config/fish/config.fish', `function mv; end; function printf; end; function fish_greeting; end`],
};

test.each(shellKinds)('%s tells how commands end, and nothing else about them', async (kind) => {
  const [startup, strange] = strangeStartups[kind];
  write(startup, Buffer.concat([Buffer.from(`# caf`), Buffer.from([0xe9]), Buffer.from(`\n${strange}`)]));
  const adapter = adapterFor(kind);
  expect(await adapter.invoke('install')).toMatchObject({
    integration: 'installed',
    installedExtensionVersion: '0.1.0',
  });
  await adapter.invoke('self-test');
  quicken(kind);

  const status = kind === 'fish' ? '$status' : '$?';
  const said = await type(
    ...([kind, 'echo secret', `sh -c 'exit 7'`, '', `echo left-${status}`, `sh -c 'kill -INT $$'`] as const),
    ...(kind === 'fish' ? [] : ['echo secret last', 'echo before-$_']),
    'exit',
  );
  expect(said).toContain('left-7');
  if (kind !== 'fish') expect(said).toContain('before-last');

  const ends = [
    'succeeded',
    'failed',
    'empty',
    'succeeded',
    'cancelled',
    ...(kind === 'fish' ? [] : ['succeeded', 'succeeded']),
  ];
  const events = () => eventsOf().filter(({ type }) => type !== 'runtime.heartbeat');
  // Events are written in the background, so the last one may come late.
  await vi.waitFor(() => {
    expect(events().map(({ type }) => type)).toEqual([
      'runtime.connected',
      'prompt.ready',
      ...ends.flatMap((end) => [...(end === 'empty' ? [] : ['command.started', `command.${end}`]), 'prompt.ready']),
      'command.started',
      'runtime.disconnected',
    ]);
  }, 20_000);
  const [, , started, ended] = events();
  expect(started?.session).toEqual(ended?.session);
  expect(new Set(eventsOf().map(({ semanticKey }) => semanticKey)).size).toBe(eventsOf().length);
  const texts = readdirSync(outbox).map((name) => readFileSync(join(outbox, name), 'utf8'));
  expect(texts.join()).not.toMatch(/secret|exit|home|pwd/);
  expect(readdirSync(outbox).filter((name) => (statSync(join(outbox, name)).mode & 0o777) !== 0o600)).toEqual([]);
});

test('a shell that is killed, and another beside it', async () => {
  await adapterFor('bash').invoke('install');
  quicken('bash');
  await Promise.all([type('bash', 'kill -9 $$'), type('bash', 'sleep 0.1', 'exit')]);
  const perInstance = () => Object.values(Object.groupBy(eventsOf(), ({ source }) => source.instanceId));
  await vi.waitFor(() => {
    expect(perInstance().map((events) => events?.at(-1)?.type)).toEqual(Array(2).fill('runtime.disconnected'));
  }, 20_000);
});

const trap = `trap 'echo "heard $BASH_COMMAND"' DEBUG`;
const prompt = `PROMPT_COMMAND='echo "left $? \${PIPESTATUS[*]}"'`;
const wrapping = `theirs=$PROMPT_COMMAND; wrap() { eval "$theirs"; }; PROMPT_COMMAND=wrap; ${trap}`;
const lastWord = `PROMPT_COMMAND=(: 'true word')
trap '{ [[ \${PROMPT_COMMAND[-1]} != *"$BASH_COMMAND" ]]; } 2> /dev/null || echo "prompt begins"' DEBUG`;
const left = `PROMPT_COMMAND='echo "left $?"'`;

test.each<[guest: string, startup: string, first: string, tells?: number]>([
  ['a trap for DEBUG', `PS0='begins \\\\'; ${prompt}; ${trap}`, 'PROMPT_COMMAND="echo mine"'],
  ['one that follows into subshells', `set -ET; trap 'echo "error $?"' ERR; ${prompt}; ${trap}`, ':'],
  ['one that comes later, and wraps the prompt', prompt, wrapping],
  ['one that knows the prompt by its last command', lastWord, ':'],
  ['a prompt that child shells inherit', `export ${left}; ${trap}`, ':'],
  ['a start-up file that is read again', `PS0='begins '; export ${left}`, '. ./.bashrc'],
  ['a trap for CHLD', `trap 'echo child' CHLD; ${left}`, ':', 0],
  ['a prompt, in an old bash', left, ':'],
  ['a trap, in an old bash', `${left}; ${trap}`, ':', 0],
  ['a wrapped prompt, in an old bash', 'PROMPT_COMMAND=', wrapping, 1],
])('in bash the hook is not noticed by %s', async (guest, startup, first, tells = 6) => {
  write('.bashrc', `PS1='$ '; ${startup}`);
  // A prompt that is evaluated in a function would show the trace there.
  const tracing = first === wrapping ? ':' : 'set -x';
  const lines = [first, '', 'false | true', 'for i in 1 2; do', ': $i', 'done', tracing, 'false', 'echo $_', 'exit'];
  // Leaves out the start, where the user's trap also sees the hook being loaded.
  const say = async () => (await type('bash', ...lines)).replace(/^.*?\$ /s, '');
  const alone = await say();
  await adapterFor('bash').invoke('install');
  if (guest.endsWith('old bash'))
    changeHook('bash', (script) => script.replace(/^(_vantrel_pal_version=).*/m, '$1302'));
  expect(await say()).toBe(alone);
  const ends = () => eventsOf().flatMap(({ type }) => (type.startsWith('command') ? type.split('.')[1] : []));
  const told = ['succeeded', 'succeeded', 'succeeded', 'succeeded', 'failed', 'succeeded'].slice(0, tells);
  const expected = [...told.flatMap((end) => ['started', end]), ...(tells === 6 ? ['started'] : [])];
  await vi.waitFor(() => expect(ends()).toEqual(expected), 20_000);
});

test.each([
  ['zsh', '.zshrc', 'PATH=/nowhere', `PATH=${process.env.PATH}`],
  ['bash', '.bashrc', 'PATH=/nowhere', `PATH=${process.env.PATH}`],
  ['fish', '.config/fish/config.fish', 'set -gx PATH /nowhere', `set PATH (string split : '${process.env.PATH}')`],
] as const)('%s shows nothing of the hook while its user mends the PATH', async (kind, startup, broken, mended) => {
  write(startup, broken);
  await adapterFor(kind).invoke('install');
  const said = await type(kind, ...(kind === 'fish' ? [] : ['set -x']), 'true', mended, 'true', 'exit');
  expect(said).toContain('exit');
  expect(said).not.toContain('vantrel_pal');
});

test.each(['zsh', 'bash'] as const)(
  'the helper of %s hears a line in pieces, and tells of itself when the clock goes back',
  async (kind) => {
    await adapterFor(kind).invoke('install');
    quicken(kind);
    changeHook(kind, (script) => script.replace(/^ *while (true|:); do$/m, '$&\n SECONDS=$((SECONDS - 100))'));
    const pipe = '"$_vantrel_pal_outbox/.vantrel-pal-$$-$_vantrel_pal_instance"';
    await type(kind, `printf prompt.re > ${pipe}; sleep 3; echo 'ady 99 0' > ${pipe}; sleep 1`, 'exit');
    const types = eventsOf().map(({ sequence, type }) => `${sequence} ${type}`);
    expect(types).toContain('99 prompt.ready');
    expect(types.filter((type) => type.endsWith('heartbeat')).length).toBeGreaterThan(1);
  },
);

test('a child shell that does not know the hook runs what its user has exported, and nothing else', async () => {
  write('.bashrc', `export PROMPT_COMMAND='echo "left $?"'`);
  await adapterFor('bash').invoke('install');
  const said = await type('bash', 'bash --norc -i', '(exit 7)', 'exit 0', 'exit');
  expect(said).toContain('left 7');
  expect(said).not.toContain('not found');
});

test('bash keeps for the prompt of its user how a command has ended, and no trap hears of it again', async () => {
  write(
    '.bashrc',
    `once='echo "first prompt"; PROMPT_COMMAND=\${PROMPT_COMMAND/"$once"/:}'
PROMPT_COMMAND=("$once" 'echo "left $? \${PIPESTATUS[*]}"')`,
  );
  await adapterFor('bash').invoke('install');
  const trap = "trap 'echo caught-$?' ERR";
  const said = await type(
    'bash',
    trap,
    'false',
    'trap ERR',
    'set -e',
    '(exit 3) | false && true',
    'echo alive-$?',
    'exit',
  );
  expect(said.match(/caught-1/g)).toHaveLength(1);
  expect(said).toContain('left 1 3 1');
  expect(said).toContain('alive-1');
  expect(said.match(/first prompt/g)).toHaveLength(1);
});

test.each(['zsh', 'bash'] as const)('the helper of %s keeps no terminal open', async (kind) => {
  write(`.${kind}rc`, 'exec {kept}>&1 5>&1');
  await adapterFor(kind).invoke('install');
  const said = await type(
    kind,
    'until [ -n "$(ls outbox)" ]; do sleep 0.1; done',
    'ls -l /proc/$_vantrel_pal_helper/fd',
    'exit',
  );
  expect(said).toContain('.vantrel-pal-');
  expect(said).not.toMatch(/(pipe|socket):/);
});

test("a root shell in a user's home writes nothing that the pet could not read", async () => {
  // Only root can play this.
  if (process.getuid?.() !== 0) return;
  for (const kind of shellKinds) await adapterFor(kind).invoke('install');
  chownSync(outbox, 1000, 1000);
  await Promise.all(shellKinds.map((kind) => type(kind, 'true', 'exit')));
  expect(readdirSync(outbox)).toEqual([]);
});

test('a shell has ended when another goes on in its process', async () => {
  for (const kind of shellKinds) {
    await adapterFor(kind).invoke('install');
    quicken(kind);
  }
  // The second shell goes on until the end of the first one is told, for 20 seconds at most.
  const wait = (kind: ShellKind) =>
    `sh -c 'for n in $(seq 200); do grep -q "${kind}.*runtime.disconnected" outbox/*.json && exec touch ${kind}-told; sleep 0.1; done'`;
  await Promise.all(shellKinds.map((kind) => type(kind, `exec ${kind} -i`, wait(kind), 'exit')));
  expect(shellKinds.filter((kind) => existsSync(join(home, `${kind}-told`)))).toEqual(shellKinds);
  await vi.waitFor(() => {
    const ends = eventsOf().filter(({ type }) => type === 'runtime.disconnected');
    expect(ends.map(({ source }) => source.hostVersion.split(' ')[0]).sort()).toEqual(
      shellKinds.flatMap((kind) => [kind, kind]).sort(),
    );
  }, 20_000);
});

test.each(['zsh', 'bash'] as const)('%s waits for no helper, and takes a new one when it was killed', async (kind) => {
  await adapterFor(kind).invoke('install');
  await type(
    kind,
    'sleep 0.5; kill -9 $_vantrel_pal_helper; while kill -0 $_vantrel_pal_helper; do sleep 0.1; done',
    'kill -STOP $_vantrel_pal_helper',
    // More than fits into the pipe.
    ...Array(1300).fill(':'),
    'kill -CONT $_vantrel_pal_helper',
    'exit',
  );
  await vi.waitFor(() => {
    expect(
      eventsOf()
        .slice(0, 6)
        .map(({ sequence, type }) => `${sequence} ${type}`),
    ).toEqual([
      '1 runtime.connected',
      '2 prompt.ready',
      '3 command.started',
      '4 command.succeeded',
      '5 prompt.ready',
      '6 command.started',
    ]);
  }, 20_000);
});

test('whoever has an earlier hook gets the new one with the next start of the pet', async () => {
  await adapterFor('bash').invoke('install');
  const script = '.vantrel-pal/shell-integration-v1/vantrel-pal.bash';
  const current = read(script);
  const after = async (change: (script: string) => string) => {
    changeHook('bash', change);
    await adapterFor('zsh').invoke('probe');
    return read(script);
  };
  expect(await after((script) => `${script}# earlier`)).toBe(current);
  // Another version is updated only when the user asks for it.
  expect(await after((script) => script.replace('VERSION=0.1.0', 'VERSION=0.0.9'))).toContain('0.0.9');
});

const markers = ['# >>> Vantrel Pal shell integration >>>', '# <<< Vantrel Pal shell integration <<<'];
const own = (name: string) => read(name).replace(/# >>> Vantrel(.|\n)*<<<\n/, '(block)');
const stateOf = () =>
  ['.zshrc', '.bashrc', '.bash_profile', '.config/fish/config.fish'].map((name) =>
    existsSync(join(home, name)) ? own(name) : null,
  );

test("start-up files keep what is the user's, lead on to those that they hide, and run the hook once", async () => {
  write('.profile', '. ~/.bashrc');
  write('.bashrc', ['echo "ran $((++ran))"', markers[0], 'old', markers[1], '', ' alias a=b '].join('\n'));
  chmodSync(join(home, '.bashrc'), 0o644);
  const bash = adapterFor('bash');
  await bash.invoke('install');
  const installed = [
    null,
    'echo "ran $((++ran))"\nalias a=b\n\n(block)',
    'if [ -r ~/.profile ]; then . ~/.profile; fi # Vantrel Pal made this file, and bash reads it instead\n\n(block)',
    null,
  ];
  expect(stateOf()).toEqual(installed);
  const said = await type('bash', 'exec bash --rcfile .bash_profile -i', 'declare -p PROMPT_COMMAND', 'exit');
  expect(said.match(/ran \d/g)).toEqual(['ran 1', 'ran 1']);
  expect(said.match(/for _vantrel/g)).toHaveLength(1);
  const connected = () => eventsOf().filter(({ type }) => type === 'runtime.connected');
  await vi.waitFor(() => expect(connected()).toHaveLength(2), 20_000);

  // The user changes to another shell and uninstalls the integration there.
  const id = read('.vantrel-pal/shell-integration-v1/installation-id');
  write('.zshrc', '');
  const zsh = adapterFor('zsh');
  expect(await zsh.invoke('install')).toMatchObject({ integration: 'installed', detectedProduct: 'Interactive zsh' });
  expect(read('.vantrel-pal/shell-integration-v1/installation-id')).toBe(id);
  expect(await zsh.invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  expect(stateOf()).toEqual(['', 'echo "ran $((++ran))"\nalias a=b\n', null, null]);
  expect(readdirSync(join(home, '.vantrel-pal/shell-integration-v1'))).toEqual([]);
  expect(statSync(join(home, '.bashrc')).mode & 0o777).toBe(0o644);

  const profile = 'if [ -r ~/.profile ]; then . ~/.profile; fi\n';
  write('.bash_profile', profile);
  await bash.invoke('install');
  await bash.invoke('uninstall');
  expect(read('.bash_profile')).toBe(profile);
});

test('what cannot be changed safely is left as it is, and shown as broken', async () => {
  const zsh = adapterFor('zsh');
  const broken: [startup: string, refusal: string][] = [
    [`mine\n${markers[0]}\nhalf`, 'malformed'],
    [`${markers[1]}\n${markers[0]}`, 'malformed'],
    [`${markers[0]}\n${markers[0]}\n${markers[1]}`, 'duplicated'],
  ];
  for (const [startup, refusal] of broken) {
    write('.zshrc', startup);
    expect(await zsh.invoke('probe')).toMatchObject({ integration: 'broken' });
    await expect(zsh.invoke('install')).rejects.toThrow(refusal);
    await expect(zsh.invoke('uninstall')).rejects.toThrow(refusal);
    expect(read('.zshrc')).toBe(startup);
  }
  rmSync(join(home, '.zshrc'));
  write('dotfiles/zshrc', 'mine');
  symlinkSync(join(home, 'dotfiles/zshrc'), join(home, '.zshrc'));
  expect(await zsh.invoke('probe')).toMatchObject({ integration: 'not_installed', compatible: false });
  for (const action of ['install', 'uninstall'] as const) {
    await expect(zsh.invoke(action)).rejects.toThrow('must be a bounded regular file');
  }
  expect(read('.zshrc')).toBe('mine');
  rmSync(join(home, '.zshrc'));

  for (const [text, refusal] of [
    ['VANTREL_PAL_COMMAND_TEXT_IS_IGNORED __VANTREL_SECRET__', 'incomplete'],
    ['VANTREL_PAL_COMMAND_TEXT_IS_IGNORED $(pwd)', 'forbidden token: pwd'],
    ['true', 'assertion is missing'],
  ] as const) {
    write('templates/zsh.zsh.template', text);
    zsh.setResourcePath(join(home, 'templates'));
    await expect(zsh.invoke('install')).rejects.toThrow(refusal);
  }
  // One id in 256 ends with "fc", which is a forbidden command.
  write('templates/zsh.zsh.template', 'VANTREL_PAL_COMMAND_TEXT_IS_IGNORED __VANTREL_INSTALLATION_ID__ now');
  write('.vantrel-pal/shell-integration-v1/installation-id', `${'a'.repeat(30)}fc\n`);
  await zsh.invoke('install');
  await zsh.invoke('uninstall');
  expect(() => zsh.setResourcePath('templates')).toThrow('must be absolute');
  expect(await zsh.invoke('probe')).toMatchObject({ integration: 'not_installed' });
  await expect(zsh.invoke('open')).rejects.toThrow('No terminal was found');
});

test('a terminal opens in the home folder', async () => {
  await adapterFor('zsh', { openCommand: 'touch', openArguments: ['opened'] }).invoke('open');
  await vi.waitFor(() => expect(existsSync(join(home, 'opened'))).toBe(true), 20_000);
});

test('where zsh has its start-up files elsewhere, the hook goes there, and comes back from both places', async () => {
  write('.zshenv', 'echo hello; ZDOTDIR=~/.config/zsh');
  write('.config/zsh/.zshrc', 'mine\n');
  const zsh = adapterFor('zsh');
  expect(await zsh.invoke('install')).toMatchObject({ integration: 'installed', compatible: true });
  expect([own('.config/zsh/.zshrc'), existsSync(join(home, '.zshrc'))]).toEqual(['mine\n\n(block)', false]);
  await type('zsh', 'exit');
  await vi.waitFor(() => expect(eventsOf().length).toBeGreaterThan(1), 20_000);
  // A second block, from before the user moved the start-up files.
  write('.zshrc', read('.config/zsh/.zshrc'));
  // The user has changed the shell since.
  expect(await adapterFor('bash').invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  expect([read('.config/zsh/.zshrc'), read('.zshrc')]).toEqual(['mine\n', 'mine\n']);

  renameSync(join(home, '.config/zsh'), join(home, 'dotfiles'));
  symlinkSync(join(home, 'dotfiles'), join(home, '.config/zsh'));
  expect(await zsh.invoke('probe')).toMatchObject({ integration: 'not_installed', compatible: false });
});

test('killed at any step of an installation, the start-up file is old or new, and the next one mends the rest', async () => {
  const quick = { tools: { run: async () => 'zsh', launch: async () => {} } };
  let kills = 0;
  for (let isKilled = true; isKilled; kills++) {
    write('.zshrc', 'mine\n');
    const disk = new MortalDisk(kills);
    await adapterFor('zsh', { ...quick, disk })
      .invoke('install')
      .catch(() => {});
    isKilled = disk.isDead;
    expect(['mine\n', 'mine\n\n(block)']).toContain(own('.zshrc'));
    expect(await adapterFor('zsh', quick).invoke('install')).toMatchObject({ integration: 'installed' });
    expect(await adapterFor('zsh', quick).invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
    expect(own('.zshrc')).toBe('mine\n');
    expect(readdirSync(home)).toEqual(['.vantrel-pal', '.zshrc', 'outbox']);
  }
  expect(kills).toBeGreaterThan(9);
});

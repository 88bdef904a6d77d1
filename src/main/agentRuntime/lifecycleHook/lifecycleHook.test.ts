import { execFile } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { bundleHookProgram } from '../../../../test/harness/hookProgram.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { type AgentRuntimeEvent, AgentRuntimeEventSchema } from '../events.ts';
import { lifecycleHookScript } from '../hookMarketplace.ts';
import { integrations } from '../integrations.ts';

const folder = temporaryFolder({ until: afterAll });
const script = join(folder, 'hook.cjs');
let home: string;
beforeAll(async () => {
  const definition = { runtime: 'codex', provider: 'openai', surface: null, integration: integrations.codex } as const;
  writeFileSync(script, lifecycleHookScript(definition, await bundleHookProgram()));
});
beforeEach(() => {
  home = mkdtempSync(join(folder, 'home-'));
});

const outbox = () => join(home, '.vantrel-pal/agent-runtime-outbox');

/** Runs the program as an agent does. Resolves to its exit code and output: all that the agent notices. */
function call(input: unknown, environment: Record<string, string> = {}): Promise<string> {
  return new Promise((resolve) => {
    const env = { HOME: home, ...environment };
    const program = execFile(process.execPath, [script], { env }, (error, output, complaints) =>
      resolve(`${error?.code ?? 0}${output}${complaints}`),
    );
    program.stdin?.end(typeof input === 'string' ? input : JSON.stringify(input));
  });
}
const events = (): AgentRuntimeEvent[] =>
  (existsSync(outbox()) ? readdirSync(outbox()) : [])
    .map((name) => AgentRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outbox(), name), 'utf8'))))
    .sort((a, b) => a.sequence - b.sequence);

test('a session is told step by step, and only what is new', async () => {
  const steps: [hook: string, told: string | null, more?: object][] = [
    ['SessionStart', 'runtime.connected'],
    ['UserPromptSubmit', 'turn.started', { turn_id: 'one' }],
    ['PreToolUse', null],
    ['PermissionRequest', 'approval.requested'],
    ['Notification', null, { notification_type: 'permission' }],
    ['Elicitation', null],
    ['PreToolUse', 'approval.resolved'],
    ['PostToolUseFailure', 'runtime.blocked'],
    ['PostToolUse', 'approval.resolved'],
    ['Stop', 'turn.ready'],
    ['Stop', null],
    ['SessionEnd', 'turn.ended'],
    ['Unheard', null],
  ];
  for (const [hook_event_name, , more] of steps) {
    expect(await call({ hook_event_name, session_id: 'secret', prompt: 'secret', ...more })).toBe('0');
  }
  expect(events().map(({ type }) => type)).toEqual(steps.flatMap(([, told]) => told ?? []));
  expect(new Set(events().map(({ session }) => session.turnId)).size).toBe(2);
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const written = files.map((file) => file.name + readFileSync(join(file.parentPath, file.name), 'utf8'));
  expect(written.join('\n')).not.toContain('secret');
});

test('called many times at once it loses nothing, and all calls are one installation', async () => {
  const sessions = Array.from({ length: 12 }, (_, index) => `s${index % 3}`);
  const calls = sessions.map((session_id, turn) =>
    call(
      { hook_event_name: 'UserPromptSubmit', session_id, turn_id: String(turn) },
      { VANTREL_CODEX_SURFACE: 'codex_cli' },
    ),
  );
  expect(new Set(await Promise.all(calls))).toEqual(new Set(['0']));
  const told = events();
  expect(told.map(({ sequence }) => sequence)).toEqual([1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4]);
  expect(new Set(told.map(({ source }) => source.installationId)).size).toBe(1);
  expect(told[0]?.source).toMatchObject({ surface: 'codex_cli', surfaceConfidence: 'verified' });
});

test('while the pet is away, the oldest events make room for the newest', async () => {
  mkdirSync(outbox(), { recursive: true });
  for (let age = 1; age <= 1000; age++) {
    writeFileSync(join(outbox(), `${age}.json`), '');
    utimesSync(join(outbox(), `${age}.json`), 0, 1e9 - age);
  }
  for (const hook_event_name of ['SessionStart', 'UserPromptSubmit']) await call({ hook_event_name, session_id: 's' });
  const left = readdirSync(outbox());
  expect(left.filter((name) => name.startsWith('codex:'))).toHaveLength(2);
  expect([left.length < 1000, left.includes('1.json'), left.includes('1000.json')]).toEqual([true, true, false]);
});

test('the agent notices nothing, whatever goes wrong', async () => {
  const start = { hook_event_name: 'SessionStart', session_id: 's' };
  const long = { ...start, tool_response: 'x'.repeat(2_000_000) };
  for (const input of ['', '{"half', '5', 'null', { hook_event_name: 'Stop' }, long])
    expect(await call(input)).toBe('0');
  expect(events()).toEqual([]);
  // Folders that cannot be written.
  expect(await call(start, { VANTREL_AGENT_RUNTIME_OUTBOX: '/dev/full/outbox' })).toBe('0');
  expect(await call(start, { VANTREL_AGENT_RUNTIME_STATE_ROOT: '/dev/full' })).toBe('0');
  mkdirSync(join(home, '.vantrel-pal/codex-hook-state'), { recursive: true });
  writeFileSync(join(home, '.vantrel-pal/codex-hook-state/installation-id'), 'odd');
  chmodSync(join(home, '.vantrel-pal/codex-hook-state/installation-id'), 0o400);
  expect([await call(start), events().length]).toEqual(['0', 1]);
});

import { execFile } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import type { AgentActionResult, AgentRuntimeOverview } from '../src/shared/agentRuntime.ts';
import { type AgentTool, areAgentsReal, startCodex } from './harness/agentTools.ts';
import { filesWith } from './harness/filesWith.ts';
import { type Pet, startPet } from './harness/pet.ts';
import { until } from './harness/until.ts';

const run = promisify(execFile);

/** Lets the agent work as its user would, in a terminal of this desktop. */
function work({ screen }: Pet, { command, work }: AgentTool, prompt: string) {
  const working = run(command, work(prompt), { env: { ...screen.environment, TERM: 'xterm' } });
  // It takes more of the prompt from there.
  working.child.stdin?.end();
  return working;
}

async function startWithCodex() {
  const codex = await startCodex();
  const pet = await startPet({ home: codex.home, environment: { VANTREL_E2E_CODEX_COMMAND: codex.command } });
  await pet.chooseInTray('Settings…');
  const settings = await pet.window('settings');
  const act = async (call: string) => {
    const { ok, overview } = await settings.evaluate<AgentActionResult>(`api.${call}('codex')`);
    expect([call, ok]).toEqual([call, true]);
    return overview;
  };
  return { codex, pet, act };
}

test('the pet says when Codex is done and when it waits, until it is paused; unlinked, nothing of ours is left', async () => {
  const { codex, pet, act } = await startWithCodex();
  const page = await pet.window('pet');
  const ask = async (...words: string[]) =>
    JSON.parse((await run(codex.command, [...words, '--json'], { env: pet.screen.environment })).stdout);

  const linked = await act('installAgentRuntime');
  expect(linked.discovery.targets[1]).toMatchObject({ availability: 'detected', integration: 'installed' });
  await act('selfTestAgentRuntime');
  await work(pet, codex, 'Where is the treasure?');
  await page.see('This round is done. Come take a look.');
  await page.see(/Codex CLI/);
  await page.click({ css: '.bubble-close' });
  if (!areAgentsReal) {
    await work(pet, codex, 'Please wait for me');
    await page.see('It’s your turn. Take a look.');
    await page.click({ css: '.bubble-close' });
  }

  await act('pauseAgentRuntime');
  await work(pet, codex, 'Again');
  const outbox = join(pet.screen.userData, 'agent-runtime-outbox');
  await until('the events to go', () => readdirSync(outbox).length === 0);
  await page.miss({ css: '.bubble-close' });

  await act('uninstallAgentRuntime');
  expect(await ask('plugin', 'marketplace', 'list')).toEqual({ marketplaces: [] });
  expect((await ask('plugin', 'list')).installed).toEqual([]);
  expect(filesWith('treasure', pet.screen.userData)).toEqual([]);
});

test('a machine without agents is told from one with a fault, and the pet is there before any tool starts', async () => {
  const pet = await startPet();
  await pet.chooseInTray('Settings…');
  const settings = await pet.window('settings');
  const { discovery } = await settings.evaluate<AgentRuntimeOverview>('api.refreshAgentRuntimeDiscovery()');
  const found = discovery.targets.map(({ availability, errorCode }) => `${availability} ${errorCode}`);
  expect(new Set(found)).toEqual(new Set(['not_found COMMAND_NOT_FOUND']));
  expect(await pet.quit()).toBe(0);
});

import { expect, test } from 'vitest';
import type { AgentActionResult, AgentRuntimeOverview } from '../../../../shared/agentRuntime.ts';
import type { NativePetActionResult, NativePetOverview } from '../../../../shared/nativePets.ts';
import { NativePets } from './nativePets.ts';

const pets = {
  selectedPetId: 'mossbell',
  package: { displayName: 'Moss' },
  surfaces: { chatgpt_web: { verification: 'not_verified' } },
} as NativePetOverview;

const agents = (integration: string, instance = 'stopped') =>
  ({ discovery: { targets: [{ target: 'dsh_web', integration, instance }] } }) as unknown as AgentRuntimeOverview;

/** The panel's state, with a main that gives this answer to every action. */
async function open(answer: object, overview: AgentRuntimeOverview) {
  const act = async () => ({ ok: true, overview: pets, ...answer }) as NativePetActionResult;
  const link = async () => ({ ok: true, overview }) as AgentActionResult;
  const natives = new NativePets({
    getNativePetOverview: async () => pets,
    installAndActivateNativePet: act,
    restoreNativePet: act,
    confirmNativePetVisible: act,
    revealNativePetPackage: async () => pets,
    exportNativePetWebAsset: act,
    installDshWebPet: link,
    openAgentRuntime: link,
    openExternal: async () => {},
    getAgentRuntimeOverview: async () => overview,
    onAgentRuntimeOverview: () => () => {},
  });
  natives.start();
  await new Promise((resolve) => setImmediate(resolve));
  return natives;
}

test('the way to ChatGPT Web goes on only with what has worked, and each failure says what helps', async () => {
  const natives = await open({}, agents('active'));
  await natives.exportWeb();
  expect([natives.state.webStep, natives.actions.state.notice]).toEqual([1, 'exportSuccess']);
  await natives.openWeb();
  await natives.exportWeb();
  expect(natives.state.webStep).toBe(2);
  await natives.choose('brindelkit');
  expect(natives.state.webStep).toBe(0);

  for (const [errorCode, notice] of [
    ['EXPORT_CANCELLED', null],
    ['RESOURCE_MISSING', 'resourceInvalid'],
    ['UNSAFE_INSTALLATION', 'unsafe'],
    ['EXPORT_FAILED', 'failed'],
  ]) {
    const failing = await open({ ok: false, errorCode }, agents('active'));
    await failing.exportWeb();
    expect([failing.state.webStep, failing.actions.state.notice]).toEqual([0, notice]);
  }
});

test('what is installed in DeepSeek Harness counts as installed, whether that runs or not', async () => {
  const ready: string[] = [];
  for (const integration of ['active', 'installed', 'restart_required', 'not_configured', 'broken']) {
    if ((await open({}, agents(integration))).isDshPluginReady) ready.push(integration);
  }
  expect(ready).toEqual(['active', 'installed', 'restart_required']);
  const running = await open({}, agents('active', 'online'));
  await running.installDshPet();
  expect(running.actions.state.notice).toBe('dshRestartRequired');
});

/*
 * Measures what an idle WeChat channel costs in processor time: one minute with the channel
 * waiting, minus one minute after its shutdown, both in this same process. A pairing is stored
 * before the runtime is created, and requests go to a local server that stays silent.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createWechatExperimentRuntime } from '../../src/main/wechat/createWechatExperimentRuntime.ts';
import { WechatStateStore } from '../../src/main/wechat/wechatStateStore.ts';
import { systemClock } from '../../src/shared/clock.ts';
import { MemorySecrets } from '../../src/shell/memory/secrets.ts';
import type { FeatureFigure } from '../figure.ts';

/** Load of this process over a minute, in percent of one core. */
async function workInAMinute(): Promise<number> {
  const before = process.cpuUsage();
  await sleep(60_000);
  const { user, system } = process.cpuUsage(before);
  // The counters are in microseconds, and a minute has 60,000,000 of them, so 60,000 of work give
  // 0.1 %.
  return (user + system) / 600_000;
}

/** Additional load of waiting for WeChat messages. */
export const wechatMinute: FeatureFigure = {
  name: 'Minute with WeChat',
  unit: '%',
  goal: { value: 0.1 },
  async measure() {
    // Never answers, so every request runs into its time limit.
    const service = createServer(() => {});
    await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve));
    const { port } = service.address() as AddressInfo;
    const { fetch } = globalThis;
    // Drops the requested address but keeps the options. It uses the `fetch` saved above, as the
    // global name would call itself.
    globalThis.fetch = (_, options) => fetch(`http://127.0.0.1:${port}`, options);
    const userDataDirectory = await mkdtemp(join(tmpdir(), 'wechat-minute-'));
    const storage = new MemorySecrets();
    const now = new Date().toISOString();
    await new WechatStateStore({
      ...{ directory: join(userDataDirectory, 'integrations/wechat'), storage, clock: systemClock },
      onLateFailure: () => {},
    }).save({
      schemaVersion: 1,
      ...{ accountId: 'bot', userId: 'me', token: 't', baseUrl: 'https://ilinkai.weixin.qq.com' },
      ...{ syncCursor: '', recentMessageIds: [], pairedAt: now, consentVersion: 2, consentedAt: now },
    });
    const runtime = createWechatExperimentRuntime({
      ...{ userDataDirectory, storage, getLanguage: () => 'en', onResume: () => () => {} },
      chat: {
        hasActiveProvider: () => true,
        subscribe: () => () => {},
        sendFromChannel: () => ({ ok: false, error: { code: 'CHAT_BUSY' } }),
        cancel: () => false,
      },
      log: { logInfo: () => {}, logError: () => {} },
    });
    try {
      await runtime.initialize();
      // By then the first request has timed out and the code is compiled.
      await sleep(40_000);
      const waiting = await workInAMinute();
      // A channel that has given up costs almost nothing and would pass as a good result.
      if (runtime.getStatus().state !== 'connected') throw new Error('The channel has ended');
      await runtime.shutdown();
      // The second minute is the baseline: 0.25 before and 0.18 after give 0.07. Noise can make
      // the difference negative, hence the lower bound.
      return Math.max(0, waiting - (await workInAMinute()));
    } finally {
      globalThis.fetch = fetch;
      // Requests still waiting for an answer would otherwise keep the server open.
      service.closeAllConnections();
      service.close();
      await rm(userDataDirectory, { recursive: true });
    }
  },
};

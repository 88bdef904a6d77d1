import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { MemorySecrets } from '../../shell/memory/secrets.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { WechatReplyService } from './wechatReplyService.ts';
import { WechatStateStore } from './wechatStateStore.ts';

const moment = '2026-05-03T08:00:00.000Z';
const texts = ['One', 'Two', 'Three'];
/**
 * The ids start at 0, and the time equals `pairedAt`, which `acceptWechatMessage` still accepts.
 */
const messages = texts.map((text) => ({
  ...{ message_id: texts.indexOf(text), message_type: 1, from_user_id: 'me', context_token: 'c' },
  ...{ create_time_ms: Date.parse(moment), item_list: [{ type: 1, text_item: { text } }] },
}));

test('whenever the plug is pulled, the channel is connected at the next start and answers nothing twice', async () => {
  const folder = temporaryFolder();
  const storage = new MemorySecrets();
  const clock = new ManualClock();

  for (let diesAt = 0, isThrough = false; !isThrough; diesAt++) {
    // Collects the replies of both starts, so that one given before the death and again after it
    // shows up as a duplicate.
    const sent: string[] = [];
    // Each call builds a new store and service, like a new process; what they saved lives on in
    // the folder and in `storage`.
    const open = (disk: MortalDisk) => {
      const stateStore = new WechatStateStore({
        ...{ directory: join(folder, String(diesAt)), storage, clock, disk },
        onLateFailure: () => {},
      });
      const service = new WechatReplyService({
        ...{ stateStore, clock },
        transport: {
          // A start that finds the cursor still empty gets all three messages again, which is what
          // could cause a second reply.
          getUpdates: async ({ syncCursor }) => ({ messages: syncCursor ? [] : messages, syncCursor: 'all' }),
          async sendText({ text }) {
            // A dead process sends nothing.
            if (!disk.isDead) sent.push(text);
            return { clientId: 'x' };
          },
        },
        responder: { reply: async ({ text }) => ({ kind: 'model', text, conversationId: 'talk' }) },
      });
      return { stateStore, run: () => service.runFixedReplyOnce(new AbortController().signal) };
    };
    // Saved through a disk of its own, so that `diesAt` applies to the run alone.
    await open(new MortalDisk()).stateStore.save({
      schemaVersion: 1,
      ...{ accountId: 'bot', userId: 'me', token: 't', baseUrl: 'https://weixin.qq.com', syncCursor: '' },
      ...{ recentMessageIds: [], pairedAt: moment, consentVersion: 2, consentedAt: moment },
    });
    const disk = new MortalDisk(diesAt);
    await open(disk)
      .run()
      .catch(() => {});
    isThrough = !disk.isDead;

    const next = open(new MortalDisk());
    await next.run();
    expect(await next.stateStore.load()).toMatchObject({ status: 'ready', state: { syncCursor: 'all' } });
    expect(new Set(sent).size).toBe(sent.length);
    // Only the reply in progress may be lost.
    expect(sent.length).toBeGreaterThanOrEqual(isThrough ? 3 : 2);
  }
});

/*
 * Runs WechatChannel against a fake main and a clock that the test moves by hand. open starts the
 * channel, and answer settles the waiting poll with a new status and advances the clock so that
 * the next poll goes out. The first test walks through a whole pairing; the second joins one that
 * is already running and then has stop fail.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import type { WechatExperimentStatus, WechatPairingResult } from '../../../../shared/wechat.ts';
import { type WechatApi, WechatChannel } from './wechatChannel.ts';

/**
 * Without other values this is a running pairing that has no pairingState yet.
 */
const status = (part: Partial<WechatExperimentStatus>): WechatExperimentStatus => ({
  ...{ state: 'pairing', consentVersion: 2, modelReady: true },
  ...part,
});

/** The page's state, with a main whose status the test sets. */
function open(first: Partial<WechatExperimentStatus>) {
  const clock = new ManualClock();
  const main = { status: status(first), polls: [] as unknown[], poll: Promise.withResolvers<WechatPairingResult>() };
  const begin = async () => {
    main.status = status({ pairingState: 'awaiting-scan' });
    return { ok: true, qrImageDataUrl: 'data:', status: main.status } as const;
  };
  const api: WechatApi = {
    getWechatExperimentStatus: async () => main.status,
    beginWechatExperimentPairing: begin,
    restartWechatExperimentPairing: begin,
    pollWechatExperimentPairing(request) {
      main.polls.push(request);
      // Each poll gets a new promise and stays open until answer settles it, so answer must be
      // called while a poll is waiting.
      main.poll = Promise.withResolvers();
      return main.poll.promise;
    },
    async stopWechatExperimentLocalConnection() {
      // The channel turns the thrown error into STOP_FAILED, which the second test expects.
      throw new Error('Main is gone');
    },
  };
  const channel = new WechatChannel(api, clock);
  const close = channel.start();
  const answer = async (part: Partial<WechatExperimentStatus>) => {
    main.status = status(part);
    main.poll.resolve({ ok: true, status: main.status });
    // Lets the channel handle the answer and set its timer of 250 ms first. If the clock moved
    // before that, the timer would not fire and the next poll would not be sent.
    await new Promise(setImmediate);
    clock.advance(250);
  };
  return { channel, clock, main, answer, close };
}

test('the page waits for the phone, hands over the number once, and forgets the code when it is connected', async () => {
  const { channel, main, answer, close } = open({ state: 'disconnected' });
  await expect.poll(() => channel.status.state).toBeTruthy();
  await channel.pair();
  expect(channel.state).toMatchObject({ errorCode: 'CONSENT_REQUIRED', qrImage: null });
  channel.agree(true);
  await channel.pair();
  expect(channel.state).toMatchObject({ errorCode: null, qrImage: 'data:', isWaitingForPhone: true });
  await answer({ pairingState: 'scanned' });
  await answer({ pairingState: 'verify-required' });
  expect(channel.state.isWaitingForPhone).toBe(false);
  // The full-width １ becomes 1, and the dash, the letter and the space are dropped. That leaves 16
  // digits, of which the first 12 are kept.
  channel.typeVerifyCode('１2-3a 4567890123456');
  expect(channel.state.verifyCode).toBe('123456789012');
  // Not awaited, because verify resolves only when the polling ends, and that takes the two
  // answers below.
  void channel.verify();
  await answer({ pairingState: 'scanned' });
  await answer({ state: 'connected' });
  // The first two polls belong to pair. The third carries the number, and the fourth is empty
  // again, so the number is sent once.
  expect(main.polls).toEqual([{}, {}, { verifyCode: '123456789012' }, {}]);
  expect(channel.state).toMatchObject({ qrImage: null, verifyCode: '', isWaitingForPhone: false });
  close();
});

test('a window that opens in the middle of a pairing can make a new code without another consent', async () => {
  const { channel, close } = open({ pairingState: 'awaiting-scan' });
  // pair skips the consent only once the channel knows that a pairing runs, so the first status
  // has to be in.
  await expect.poll(() => channel.status.state).toBeTruthy();
  await channel.pair();
  expect(channel.state).toMatchObject({ errorCode: null, qrImage: 'data:' });
  expect(await channel.stop()).toBe(false);
  expect(channel.state).toMatchObject({ errorCode: 'STOP_FAILED', isBusy: false });
  close();
});

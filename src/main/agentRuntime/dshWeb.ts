/*
 * Finds out what answers on the local port and waits until it is the expected program. The probe
 * sends one GET request and judges the text of the answer; it resolves in every handled case and
 * does not reject. The waiting function takes the probe and the timer as arguments, so it runs
 * without a real port or clock.
 */
import type { Clock } from '../../shared/clock.ts';
import { http } from '../base/http.ts';
import { agentRuntimeError } from './adapter.ts';

/** Port of this machine at which DeepSeek Harness serves its page. */
export const dshWebPort = 3080;
/**
 * Limits the silence on the socket, not the length of the whole request.
 */
const idleLimitMs = 750;
const readLimit = 65_536;
const signs = ['window.__DSH_BOOT__', '<title>DeepSeek Harness</title>'];

export type DshWebPort = 'dsh' | 'available' | 'occupied';

/** Whether DeepSeek Harness answers on its port, another program does, or none. */
export function probeDshWebPort(port = dshWebPort): Promise<DshWebPort> {
  return new Promise((resolve) => {
    let text = '';
    const request = http.get({ host: '127.0.0.1', port, path: '/', timeout: idleLimitMs, agent: false }, (response) => {
      // Can run more than once, for long text and again at the end. Only the first `resolve`
      // counts.
      const decide = () => {
        resolve(signs.some((sign) => text.slice(0, readLimit).includes(sign)) ? 'dsh' : 'occupied');
        request.destroy();
      };
      response.setEncoding('utf8');
      response.on('data', (piece: string) => {
        text += piece;
        if (text.length >= readLimit) decide();
      });
      response.on('end', decide);
      response.on('error', () => resolve('occupied'));
    });
    // A timeout does not end a request by itself. Destroying it with an error leads to 'occupied'.
    request.on('timeout', () => request.destroy(new Error('Nothing more comes')));
    request.on('error', (error: NodeJS.ErrnoException) =>
      resolve(error.code === 'ECONNREFUSED' ? 'available' : 'occupied'),
    );
  });
}

/** Throws when DeepSeek Harness does not answer in time. */
export async function waitForDshWeb(
  probe: () => Promise<DshWebPort>,
  { after }: Pick<Clock, 'after'>,
  limitMs = 30_000,
  stepMs = 250,
): Promise<void> {
  // 30,000 ms in steps of 250 give 120 attempts. At least one is made, even with a limit of 0.
  // Time spent in the probe is not counted.
  const attempts = Math.max(1, Math.ceil(limitMs / stepMs));
  for (let attempt = 1; ; attempt++) {
    const answer = await probe();
    if (answer === 'dsh') return;
    if (attempt >= attempts) throw agentRuntimeError(answer === 'occupied' ? 'PORT_IN_USE' : 'START_FAILED');
    await new Promise<void>((resolve) => void after(stepMs, resolve));
  }
}

/*
 * Drives one `Feedback` through a failed action and two successes on a hand-moved clock, so
 * message lifetimes are checked without real waiting.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { Feedback } from './feedback.ts';

test('an action says how it went: for a moment when it worked, until the next one when it did not', async () => {
  const clock = new ManualClock();
  const feedback = new Feedback(clock);
  await feedback.attempt('failed', () => Promise.reject(new Error('inner words')));
  clock.advance(10_000);
  expect(feedback.state).toEqual({ success: '', failure: { text: 'failed' } });
  const saved = feedback.attempt('failed', async () => 'saved');
  expect(feedback.state.failure).toEqual({ text: '' });
  await saved;
  expect(feedback.state.success).toBe('saved');
  clock.advance(1000);
  feedback.flash('saved again');
  // Now 2000 ms after the first flash, whose 1600 ms timer would have hidden this text already had
  // it not been cancelled.
  clock.advance(1000);
  expect(feedback.state.success).toBe('saved again');
  clock.advance(600);
  expect(feedback.state).toEqual({ success: '', failure: { text: '' } });
});

/*
 * Defines what is remembered between taps and how it begins. The service changes this state with
 * each tap, and the schema sets the limits that it must keep, such as distinct ids and at most 12
 * recent ones.
 */
import { z } from 'zod';
import type { StateStore } from '../../base/stateFile.ts';
import { type ContentStateGiven, createSeed, openContentState } from '../base/contentState.ts';
import { count, installationSeed, instant, isDistinct, storedPackId } from '../base/fields.ts';
import { tapReplyId } from './tapReplyPack.ts';

/**
 * Counts the other replies in between: after an invitation on tap 10, the next is due on tap 15 at
 * the earliest.
 */
export const chatInviteSpacing = 4;
export const capabilityHintSpacing = 12;
export const recentReplies = 12;

const tapReplyState = z.strictObject({
  schemaVersion: z.literal(1),
  revision: count,
  updatedAt: instant,
  installationSeed,
  packId: storedPackId.nullable(),
  /** How often the whole pack has been gone through. */
  cycle: count,
  /** Still to come in this round, in their order. */
  remainingIds: z.array(tapReplyId).max(60).refine(isDistinct, 'remainingIds 不能重复'),
  /** The last ones given, oldest first. */
  recentIds: z.array(tapReplyId).max(recentReplies).refine(isDistinct, 'recentIds 不能重复'),
  tapsSinceChatInvite: count,
  tapsSinceCapabilityHint: count,
});

export type TapReplyState = z.infer<typeof tapReplyState>;
export type TapReplyStateStore = StateStore<TapReplyState>;

export const openTapReplyState = (given: ContentStateGiven, seed = createSeed()): TapReplyStateStore =>
  openContentState(given, {
    path: 'tap-replies/state.json',
    schema: tapReplyState,
    // The null pack id makes the first tap shuffle a round, and the counters start at their
    // spacing so that even this tap may bring an invitation or a hint.
    begin: (stamp) => ({
      schemaVersion: 1,
      ...stamp,
      installationSeed: seed,
      packId: null,
      cycle: 0,
      remainingIds: [],
      recentIds: [],
      tapsSinceChatInvite: chatInviteSpacing,
      tapsSinceCapabilityHint: capabilityHintSpacing,
    }),
  });

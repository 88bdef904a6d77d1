/*
 * Describes the channel for downloadable tap reply packs: 40 to 60 replies in at most 128 KiB.
 */
import { keyedChannel } from '../base/keyedChannel.ts';
import { validateTapReplyPack } from './tapReplyPack.ts';

export const tapReplyChannel = keyedChannel({
  name: '点击回应',
  folder: 'tap-replies',
  contentFamily: 'tap_reply',
  packPrefix: 'tap-pack-',
  itemCount: [40, 60],
  maxPackBytes: 128 * 1024,
  validate: validateTapReplyPack,
});

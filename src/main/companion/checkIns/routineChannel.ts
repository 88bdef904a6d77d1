/*
 * Describes routine check-ins to `keyedChannel`: 64 to 96 items a pack, in at most 256 KiB.
 */
import { keyedChannel } from '../base/keyedChannel.ts';
import { validateRoutinePack } from './routinePack.ts';

export const routineChannel = keyedChannel({
  name: '日常提醒',
  folder: 'routine-reminders',
  contentFamily: 'routine_reminder',
  packPrefix: 'routine-pack-',
  itemCount: [64, 96],
  maxPackBytes: 256 * 1024,
  validate: validateRoutinePack,
  refusesFuture: true,
});

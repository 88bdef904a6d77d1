/*
 * Maps each mode id to the object that runs it. The `Record` type requires an entry for every
 * `LongPressModeId`, so an id added there does not compile until its mode is listed here.
 */
import type { LongPressModeId } from '../../../../shared/interactionPacks.ts';
import { bubbleDriftMode } from './bubbleDrift/bubbleDriftMode.ts';
import { burrowMode } from './burrow/burrowMode.ts';
import type { LongPressMode } from './longPressRun.ts';
import { paperPlaneMode } from './paperPlane/paperPlaneMode.ts';
import { shotPutMode } from './shotPut/shotPutMode.ts';
import { tossMode } from './toss/tossMode.ts';
import { windUpMode } from './windUp/windUpMode.ts';

export const longPressModes: Readonly<Record<LongPressModeId, LongPressMode>> = {
  toss: tossMode,
  'shot-put': shotPutMode,
  'wind-up': windUpMode,
  burrow: burrowMode,
  bubble: bubbleDriftMode,
  'paper-plane': paperPlaneMode,
};

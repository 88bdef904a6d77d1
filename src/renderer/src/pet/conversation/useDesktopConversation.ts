import { systemClock } from '../../../../shared/clock.ts';
import { frameMs, useLive } from '../../kit/live.ts';
import { petApi } from '../petApi.ts';
import { DesktopConversation, type DesktopConversationSurroundings } from './desktopConversation.ts';

type Listeners = Pick<DesktopConversationSurroundings, 'onDesktopRequestStarted' | 'onDesktopRequestReady'>;

/** The listeners are those of the first call. */
export const useDesktopConversation = (listeners: Listeners = {}) =>
  useLive(() => new DesktopConversation({ api: petApi, clock: systemClock, ...listeners }), frameMs);

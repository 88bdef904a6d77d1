/*
 * Builds a DesktopConversation from petApi, the system clock and the caller's listeners, inside
 * the factory that it hands to useLive together with frameMs.
 */
import { systemClock } from '../../../../shared/clock.ts';
import { frameMs, useLive } from '../../kit/live.ts';
import { petApi } from '../petApi.ts';
import { DesktopConversation, type DesktopConversationGiven } from './desktopConversation.ts';

type Listeners = Pick<DesktopConversationGiven, 'onDesktopRequestStarted' | 'onDesktopRequestReady'>;

/** Only the listeners of the first call are used. */
export const useDesktopConversation = (listeners: Listeners = {}) =>
  useLive(() => new DesktopConversation({ api: petApi, clock: systemClock, ...listeners }), frameMs);

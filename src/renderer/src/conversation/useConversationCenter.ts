import { systemClock } from '../../../shared/clock.ts';
import { useLive } from '../kit/live.ts';
import { chatApi } from './chatApi.ts';
import { ConversationCenter } from './conversationCenter.ts';

export const useConversationCenter = () => useLive(() => new ConversationCenter({ api: chatApi, clock: systemClock }));

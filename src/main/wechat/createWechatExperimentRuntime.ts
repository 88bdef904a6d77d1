import { join } from 'node:path';
import { systemClock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import type { Language } from '../../shared/values.ts';
import type { SafeStorage } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import type { SecretStorage } from '../base/secretStorage.ts';
import { WechatIlinkTransport } from './ilinkTransport.ts';
import { WechatPairing } from './pairing.ts';
import { type WechatChat, WechatConversationResponder } from './wechatConversationResponder.ts';
import { WechatExperimentRuntime } from './wechatExperimentRuntime.ts';
import { WechatReplyService } from './wechatReplyService.ts';
import { WechatStateStore } from './wechatStateStore.ts';

/** Builds the channel. It does nothing before `initialize`. */
export function createWechatExperimentRuntime(given: {
  userDataDirectory: string;
  storage: SecretStorage & Pick<SafeStorage, 'isOpen'>;
  chat: WechatChat;
  getLanguage: () => Language;
  onResume: (listener: () => void) => Off;
  log: Log;
}): WechatExperimentRuntime {
  const { userDataDirectory, storage, chat, getLanguage, onResume, log } = given;
  const clock = systemClock;
  const transport = new WechatIlinkTransport({ clock });
  const stateStore = new WechatStateStore({
    directory: join(userDataDirectory, 'integrations/wechat'),
    storage,
    clock,
    onLateFailure: (error) => log.logError('wechat.upkeepFailed', error),
  });
  const responder = new WechatConversationResponder({ chat, getLanguage, clock });
  return new WechatExperimentRuntime({
    stateStore,
    pairing: new WechatPairing({ transport, stateStore, clock }),
    replies: new WechatReplyService({ transport, stateStore, responder, clock }),
    isModelReady: () => chat.hasActiveProvider(),
    isStoreOpen: () => storage.isOpen(),
    onResume,
    ...{ clock, log },
  });
}

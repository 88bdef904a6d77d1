import { together } from '../../shared/emitter.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import { createWechatExperimentRuntime } from '../wechat/createWechatExperimentRuntime.ts';
import type { WechatExperimentRuntime } from '../wechat/wechatExperimentRuntime.ts';
import type { Application } from './application.ts';

/** What the user writes from WeChat is answered by the same chat as on the desktop. */
export function connectWechat({
  desktop,
  features,
  getLanguage,
  log,
}: Application): SwitchableFeature<WechatExperimentRuntime> {
  const { app, safeStorage, powerMonitor } = desktop;
  return new SwitchableFeature({
    async start() {
      const runtime = createWechatExperimentRuntime({
        userDataDirectory: app.getPath('userData'),
        storage: safeStorage,
        chat: features.conversation,
        getLanguage,
        onResume: (listener) =>
          together(powerMonitor.on('resume', listener), powerMonitor.on('unlock-screen', listener)),
        log,
      });
      await runtime.initialize();
      return runtime;
    },
    stop: (runtime) => runtime.shutdown(),
  });
}

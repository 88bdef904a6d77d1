import type { proactiveChannels, reminderChannels, restScreenChannels } from '../../shared/channels/companion.ts';
import type { ProactiveUiBusy } from '../../shared/proactive.ts';
import type { Page } from '../../shell/desktop.ts';
import type { ConfigStore } from '../config/configStore.ts';
import type { FeatureHandles } from '../ports/table.ts';
import type { OwnHandlersOf } from './passedCalls.ts';

const nobodyBusy: ProactiveUiBusy = { dragging: false, composing: false, modal: false, docked: false };

export function companionCalls(given: {
  config: ConfigStore;
  features: FeatureHandles;
}): OwnHandlersOf<typeof proactiveChannels & typeof reminderChannels & typeof restScreenChannels> {
  const { config } = given;
  const { proactiveCompanion, personalReminders, restScreen } = given.features;
  const uiBusySenders = new WeakSet<Page>();
  return {
    'tap-replies:next': () => proactiveCompanion.nextTapReply(config.resolveEffectiveLanguage()),
    async 'proactive:setUiBusy'({ window }, flags) {
      if (!uiBusySenders.has(window.page)) {
        uiBusySenders.add(window.page);
        // A page that is gone cannot say that it is no longer busy.
        window.on('closed', () => void proactiveCompanion.setUiBusy(nobodyBusy));
      }
      await proactiveCompanion.setUiBusy(flags);
    },
    'restScreen:shortcutWorks': () => restScreen.shortcutWorks(),
    async 'restScreen:toggle'() {
      await restScreen.toggle();
    },
    async 'reminders:setNotificationPreview'(_, enabled) {
      if (personalReminders.isAvailable()) await personalReminders.setNotificationPreviewEnabled(enabled);
      else config.storeNotificationPreviewEnabled(enabled);
    },
  };
}

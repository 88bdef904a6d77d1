import type { proactiveChannels, reminderChannels, restScreenChannels } from '../../shared/channels/companion.ts';
import type { ProactiveUiBusy } from '../../shared/proactive.ts';
import type { Page } from '../../shell/desktop.ts';
import type { ConfigStore } from '../config/configStore.ts';
import type { FeatureHandles } from '../featurePorts.ts';
import type { HandlersOf } from './registerIpcHandlers.ts';

const nobodyBusy: ProactiveUiBusy = { dragging: false, composing: false, modal: false, docked: false };

export function proactiveCalls(given: {
  config: ConfigStore;
  features: FeatureHandles;
}): HandlersOf<typeof proactiveChannels> {
  const { config, features } = given;
  const uiBusySenders = new WeakSet<Page>();
  return {
    'tap-replies:next': async () =>
      (await features.proactiveCompanion?.nextTapReply(config.resolveEffectiveLanguage())) ?? null,
    async 'proactive:setEnabled'(_, enabled) {
      if (!features.proactiveCompanion) throw new Error('主动陪伴运行时不可用');
      await features.proactiveCompanion.setRoutineRemindersEnabled(enabled);
    },
    'proactive:dismiss': (_, promptId) => features.proactiveCompanion?.dismissPrompt(promptId) ?? false,
    'proactive:setFeedback': (_, { promptId, feedback }) =>
      features.proactiveCompanion?.setFeedback(promptId, feedback) ?? { ok: false, changed: false, feedback: null },
    async 'proactive:setUiBusy'({ window }, flags) {
      if (!uiBusySenders.has(window.page)) {
        uiBusySenders.add(window.page);
        // A page that is gone cannot say that it is no longer busy.
        window.on('closed', () => void features.proactiveCompanion?.setUiBusy(nobodyBusy));
      }
      await features.proactiveCompanion?.setUiBusy(flags);
    },
  };
}

export function restScreenCalls(features: FeatureHandles): HandlersOf<typeof restScreenChannels> {
  const restScreen = () => {
    if (!features.restScreen) throw new Error('陪伴休息屏运行时不可用');
    return features.restScreen;
  };
  return {
    'restScreen:setPreferences': (_, preferences) => restScreen().setPreferences(preferences),
    async 'restScreen:toggle'() {
      await restScreen().toggle();
    },
    'restScreen:exit': () => restScreen().exit(),
  };
}

export function reminderCalls(given: {
  config: ConfigStore;
  features: FeatureHandles;
}): HandlersOf<typeof reminderChannels> {
  const { config, features } = given;
  const reminders = () => {
    if (!features.personalReminders) throw new Error('个人提醒运行时不可用');
    return features.personalReminders;
  };
  return {
    // Without reminders every text is ordinary chat.
    'reminders:interpret': ({ role }, { text }) =>
      features.personalReminders?.isAvailable()
        ? features.personalReminders.interpret(text, role)
        : { ok: true, interpretation: { kind: 'no_match' } },
    'reminders:updateProposal': ({ role }, request) => reminders().updateProposal(request, role),
    'reminders:confirm': ({ role }, { proposalId }) => reminders().confirm(proposalId, role),
    // Its card can be left also after the reminders have gone.
    'reminders:discardProposal': ({ role }, { proposalId }) =>
      features.personalReminders?.isAvailable() ? features.personalReminders.discardProposal(proposalId, role) : false,
    'reminders:bypass': ({ role }, { proposalId }) => reminders().grantBypass(proposalId, role),

    'reminders:list': (_, request) => reminders().listReminders(request),
    'reminders:create': (_, draft) => reminders().createReminder(draft),
    'reminders:update': (_, request) => reminders().updateReminder(request),
    'reminders:cancel': (_, reminder) => reminders().cancelReminder(reminder),
    'reminders:delete': (_, reminder) => reminders().deleteReminder(reminder),
    async 'reminders:setNotificationPreview'(_, enabled) {
      if (features.personalReminders) await features.personalReminders.setNotificationPreviewEnabled(enabled);
      else config.storeNotificationPreviewEnabled(enabled);
    },

    'reminders:deliveries': () => reminders().listDeliveries(),
    'reminders:completeDelivery': (_, { occurrenceId }) => reminders().completeDelivery(occurrenceId),
    'reminders:snoozeDelivery': (_, { occurrenceId }) => reminders().snoozeDelivery(occurrenceId),
    'reminders:cancelDelivery': (_, { occurrenceId }) => reminders().cancelDelivery(occurrenceId),
  };
}

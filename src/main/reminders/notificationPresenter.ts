import type { ReminderDelivery } from '../../shared/reminders.ts';
import type { Language } from '../../shared/values.ts';
import type { Notification, Notifications } from '../../shell/desktop.ts';

const reminderNotificationTexts = {
  zh: {
    title: (petName: string) => `${petName}提醒你`,
    generic: '你有一条个人提醒，打开桌宠查看。',
    unreadable: '提醒正文暂时无法读取，请打开应用处理。',
  },
  en: {
    title: (petName: string) => `${petName} has a reminder`,
    generic: 'You have a personal reminder. Open Vantrel Pal to view it.',
    unreadable: 'The reminder text is temporarily unavailable. Open the app to manage it.',
  },
};

export interface ReminderNotificationPresenterGiven {
  notifications: Notifications;
  getLanguage: () => Language;
  getPetName: () => string;
  /** Whether notifications may contain the reminder's text, which the system keeps and others may see. */
  getPreviewEnabled: () => boolean;
  onError: (error: unknown, occurrenceId: string) => void;
}

export class ReminderNotificationPresenter {
  readonly #given: ReminderNotificationPresenterGiven;
  readonly #shown = new Map<string, Notification>();

  constructor(given: ReminderNotificationPresenterGiven) {
    this.#given = given;
  }

  /** `onUnseen` is called when no notification can be shown, so that the pet itself tells. */
  show({ occurrenceId, text }: ReminderDelivery, onClick: () => void, onUnseen: () => void): void {
    const { notifications, getLanguage, getPetName, getPreviewEnabled, onError } = this.#given;
    if (!notifications.isSupported()) {
      onUnseen();
      return;
    }
    const texts = reminderNotificationTexts[getLanguage()];
    const notification = notifications.show({
      id: occurrenceId,
      title: texts.title(getPetName()),
      body: getPreviewEnabled() ? (text ?? texts.unreadable) : texts.generic,
    });
    this.#shown.set(occurrenceId, notification);
    /** Returns true only once, and only for the newest notification of the occurrence. */
    const forget = () => this.#shown.get(occurrenceId) === notification && this.#shown.delete(occurrenceId);
    notification.on('click', () => {
      if (forget()) onClick();
    });
    notification.on('close', forget);
    notification.on('failed', (message) => {
      forget();
      onError(new Error(message), occurrenceId);
      onUnseen();
    });
  }

  shutdown(): void {
    for (const notification of this.#shown.values()) notification.close();
    this.#shown.clear();
  }
}

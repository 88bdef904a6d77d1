import type { PetApi } from '../../../../shared/channels/pages.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';

export interface ReminderDeliveriesState {
  /** The due reminders. The first one is shown. */
  items: readonly ReminderDelivery[];
  busy: boolean;
  failed: boolean;
}

export type ReminderAnswer = 'complete' | 'snooze' | 'cancel';

export interface ReminderDeliveriesGiven {
  api: Pick<
    PetApi,
    | 'listReminderDeliveries'
    | 'completeReminderDelivery'
    | 'snoozeReminderDelivery'
    | 'cancelReminderDelivery'
    | 'onReminderDeliveryEvent'
    | 'onReminderEvent'
  >;
  onCreated(reminderId: string): void;
  onCompleted(occurrenceId: string): void;
}

/** The due reminders, and the user's answers to them. */
export class ReminderDeliveries extends Live<ReminderDeliveriesState> {
  readonly #given: ReminderDeliveriesGiven;
  readonly #due: MainValue<ReminderDelivery[]>;
  /** The user has clicked the notification of this one. */
  #wanted: string | undefined;

  constructor(given: ReminderDeliveriesGiven) {
    super({ items: [], busy: false, failed: false });
    this.#given = given;
    this.#due = new MainValue({
      async ask() {
        const answer = await given.api.listReminderDeliveries();
        if (answer.ok) return answer.items;
        throw new Error(answer.error.code);
      },
    });
  }

  start(): Off {
    const { api } = this.#given;
    return together(
      api.onReminderDeliveryEvent(({ type, occurrenceId }) => {
        if (type === 'focus') this.#wanted = occurrenceId;
        void this.#due.ask();
      }),
      api.onReminderEvent(({ change, reminderId }) => {
        if (change === 'created') this.#given.onCreated(reminderId);
        void this.#due.ask();
      }),
      this.#due.follow((items) => this.#setItems(items)),
    );
  }

  get first(): ReminderDelivery | undefined {
    return this.state.items[0];
  }

  readonly answer = async (occurrenceId: string, answer: ReminderAnswer): Promise<void> => {
    if (this.state.busy) return;
    this.patch({ busy: true, failed: false });
    try {
      const { ok } = await this.#given.api[`${answer}ReminderDelivery`]({ occurrenceId });
      if (ok) {
        if (answer === 'complete') this.#given.onCompleted(occurrenceId);
        this.patch({ items: this.state.items.filter((item) => item.occurrenceId !== occurrenceId) });
      } else this.patch({ failed: true });
    } catch {
      this.patch({ failed: true });
    }
    this.patch({ busy: false });
    // Another page may have answered it.
    await this.#due.ask();
  };

  /** Puts the wanted one first. */
  #setItems(due: readonly ReminderDelivery[]): void {
    const isWanted = ({ occurrenceId }: ReminderDelivery) => occurrenceId === this.#wanted;
    const items = [...due.filter(isWanted), ...due.filter((item) => !isWanted(item))];
    const isSameFirst = items[0]?.occurrenceId === this.first?.occurrenceId;
    this.patch({ items, failed: isSameFirst && this.state.failed });
  }
}

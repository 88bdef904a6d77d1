import type { PetApi } from '../../../../shared/channels/pages.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';

export interface ReminderDeliveriesState {
  /** Due reminders; the first is told. */
  items: readonly ReminderDelivery[];
  busy: boolean;
  failed: boolean;
}

export type ReminderAnswer = 'complete' | 'snooze' | 'cancel';

export interface ReminderDeliveriesSurroundings {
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

/** The reminders that wait for the user. */
export class ReminderDeliveries extends Live<ReminderDeliveriesState> {
  readonly #around: ReminderDeliveriesSurroundings;
  readonly #due: MainValue<ReminderDelivery[]>;
  /** The user came for this one, from its notification. */
  #wanted: string | undefined;

  constructor(around: ReminderDeliveriesSurroundings) {
    super({ items: [], busy: false, failed: false });
    this.#around = around;
    this.#due = new MainValue({
      async ask() {
        const answer = await around.api.listReminderDeliveries();
        if (answer.ok) return answer.items;
        throw new Error(answer.error.code);
      },
    });
  }

  start(): Off {
    const { api } = this.#around;
    return together(
      api.onReminderDeliveryEvent(({ type, occurrenceId }) => {
        if (type === 'focus') this.#wanted = occurrenceId;
        void this.#due.ask();
      }),
      api.onReminderEvent(({ change, reminderId }) => {
        if (change === 'created') this.#around.onCreated(reminderId);
        void this.#due.ask();
      }),
      this.#due.follow((items) => this.#line(items)),
    );
  }

  get first(): ReminderDelivery | undefined {
    return this.state.items[0];
  }

  readonly answer = async (occurrenceId: string, answer: ReminderAnswer): Promise<void> => {
    if (this.state.busy) return;
    this.patch({ busy: true, failed: false });
    try {
      const { ok } = await this.#around.api[`${answer}ReminderDelivery`]({ occurrenceId });
      if (ok) {
        if (answer === 'complete') this.#around.onCompleted(occurrenceId);
        this.patch({ items: this.state.items.filter((item) => item.occurrenceId !== occurrenceId) });
      } else this.patch({ failed: true });
    } catch {
      this.patch({ failed: true });
    }
    this.patch({ busy: false });
    // It may have been answered elsewhere.
    await this.#due.ask();
  };

  /** The wanted one comes first. */
  #line(due: readonly ReminderDelivery[]): void {
    const isWanted = ({ occurrenceId }: ReminderDelivery) => occurrenceId === this.#wanted;
    const items = [...due.filter(isWanted), ...due.filter((item) => !isWanted(item))];
    const isSameFirst = items[0]?.occurrenceId === this.first?.occurrenceId;
    this.patch({ items, failed: isSameFirst && this.state.failed });
  }
}

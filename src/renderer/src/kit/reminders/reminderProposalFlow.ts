import { useLayoutEffect } from 'react';
import type { PetApi } from '../../../../shared/channels/pages.ts';
import { maxChatTextChars } from '../../../../shared/conversation.ts';
import type { AppErrorPayload } from '../../../../shared/errors.ts';
import type { ReminderInterpretation, ReminderListItem } from '../../../../shared/reminders.ts';
import { Live, useLive } from '../live.ts';

type OpenInterpretation = Exclude<ReminderInterpretation, { kind: 'no_match' }>;

export interface ReminderProposalState {
  interpretation: OpenInterpretation | null;
  /** The reminder that was just stored, until the notice about it closes. */
  created: ReminderListItem | null;
  /** When the card or the notice came, in milliseconds since the epoch. */
  openedAt: number;
  busy: boolean;
  error: AppErrorPayload | null;
}

type ReminderApi = Pick<
  PetApi,
  | 'interpretReminder'
  | 'updateReminderProposal'
  | 'confirmReminder'
  | 'discardReminderProposal'
  | 'bypassReminderProposal'
>;
type UpdateRequest = Parameters<PetApi['updateReminderProposal']>[0];

/** Resolves to true when the chat accepted the text. A rejected text stays in the composer. */
export type SendAsChat = (text: string, reminderBypassToken?: string) => Promise<boolean>;

const invalidRequest: AppErrorPayload = { code: 'REMINDER_INVALID_REQUEST' };

const proposalIdOf = (interpretation: OpenInterpretation): string =>
  interpretation.kind === 'proposal' ? interpretation.proposal.proposalId : interpretation.proposalId;

/** Sends a typed text as chat, unless main reads a reminder in it. A card then lets the user correct and confirm it. */
export class ReminderProposalFlow extends Live<ReminderProposalState> {
  readonly #api: ReminderApi;
  send: SendAsChat;
  /** Resolves the promise of `route`: true when the text is used, false when the composer gets it back. */
  #settle: (isTaken: boolean) => void = () => {};

  constructor(api: ReminderApi, send: SendAsChat) {
    super({ interpretation: null, created: null, openedAt: 0, busy: false, error: null });
    this.#api = api;
    this.send = send;
  }

  start() {
    return () => {};
  }

  /** Whether a card waits for the user. The notice that a reminder is saved does not. */
  get isOpen(): boolean {
    return this.state.interpretation !== null;
  }

  /**
   * Resolves to true when the text was sent as chat or became a reminder. While a card is open it stays pending: the
   * card may hold only a part of the text, and the composer needs the rest when it is discarded.
   */
  readonly route = async (text: string): Promise<boolean> => {
    if (this.state.busy || this.isOpen) return false;
    // Whoever goes on talking has seen it.
    this.closeCreated();
    const { length } = text.trim();
    if (length > maxChatTextChars) {
      return this.#fail({ code: 'INVALID_CHAT_REQUEST', params: { length, most: maxChatTextChars } });
    }
    const isSent = await this.#attempt(async () => {
      const answer = await this.#api.interpretReminder(text);
      if (!answer.ok) return this.#fail(answer.error);
      if (answer.interpretation.kind === 'no_match') return this.send(text);
      this.patch({ interpretation: answer.interpretation, openedAt: Date.now() });
      return false;
    });
    if (!this.isOpen) return isSent;
    return new Promise((settle) => {
      this.#settle = settle;
    });
  };

  readonly update = async (request: UpdateRequest): Promise<void> => {
    await this.#attempt(async () => {
      const answer = await this.#api.updateReminderProposal(request);
      if (!answer.ok) return this.#fail(answer.error);
      if (answer.interpretation.kind !== 'no_match') this.patch({ interpretation: answer.interpretation });
      return true;
    });
  };

  readonly confirm = async (): Promise<void> => {
    const { interpretation } = this.state;
    if (interpretation?.kind !== 'proposal') return;
    await this.#attempt(async () => {
      const answer = await this.#api.confirmReminder({ proposalId: interpretation.proposal.proposalId });
      if (!answer.ok) return this.#fail(answer.error);
      this.patch({ interpretation: null, created: answer.reminder, openedAt: Date.now() });
      this.#settle(true);
      return true;
    });
  };

  readonly discard = async (): Promise<void> => {
    const { interpretation, error } = this.state;
    if (!interpretation) return;
    this.patch({ busy: true });
    try {
      await this.#api.discardReminderProposal({ proposalId: proposalIdOf(interpretation) });
      this.#close(false);
      this.patch({ error: null });
    } catch {
      // Discarding failed: the card stays open with its previous error.
      this.patch({ error });
    }
    this.patch({ busy: false });
  };

  /** Sends the original text, without the corrections on the card. */
  readonly sendAsChat = async (): Promise<boolean> => {
    const { interpretation } = this.state;
    if (!interpretation) return false;
    let isUsedUp = false;
    const isSent = await this.#attempt(async () => {
      const answer = await this.#api.bypassReminderProposal({ proposalId: proposalIdOf(interpretation) });
      if (!answer.ok) return this.#fail(answer.error);
      isUsedUp = true;
      return this.send(answer.grant.text, answer.grant.token);
    });
    // The proposal is consumed, even if the chat has rejected the text.
    if (isUsedUp) this.#close(isSent);
    return isSent;
  };

  readonly closeCreated = (): void => this.patch({ created: null, error: null });

  #close(isTaken: boolean): void {
    this.patch({ interpretation: null });
    this.#settle(isTaken);
  }

  #fail(error: AppErrorPayload): false {
    this.patch({ error });
    return false;
  }

  async #attempt(step: () => Promise<boolean>): Promise<boolean> {
    this.patch({ busy: true, error: null });
    try {
      return await step();
    } catch {
      return this.#fail(invalidRequest);
    } finally {
      this.patch({ busy: false });
    }
  }
}

export function useReminderProposalFlow(send: SendAsChat): ReminderProposalFlow {
  const flow = useLive(() => new ReminderProposalFlow(window.api as ReminderApi, send));
  useLayoutEffect(() => {
    flow.send = send;
  }, [flow, send]);
  return flow;
}

import type { Off } from '../../../../shared/emitter.ts';
import { Live } from '../../kit/live.ts';

export interface CardState<Action extends string, Notice extends string> {
  running: Action | null;
  notice: Notice | 'failed' | null;
}

/** What the user does on one card: one thing at a time, and what is to be said about the last. */
export class CardActions<Action extends string, Notice extends string> extends Live<CardState<Action, Notice>> {
  constructor() {
    super({ running: null, notice: null });
  }

  start(): Off {
    return () => {};
  }

  /** Says what the work answers, or "failed". An earlier notice stays meanwhile only when it is handed in. */
  readonly run = async (
    action: Action,
    work: () => Promise<Notice | 'failed' | null>,
    meanwhile: Notice | 'failed' | null = null,
  ): Promise<void> => {
    if (this.state.running) return;
    this.become({ running: action, notice: meanwhile });
    this.say(await work().catch(() => 'failed' as const));
  };

  readonly say = (notice: Notice | 'failed' | null): void => this.become({ running: null, notice });
}

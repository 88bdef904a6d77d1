import type { Off } from '../../../../shared/emitter.ts';
import { Live } from '../../kit/live.ts';

export interface CardState<Action extends string, Notice extends string> {
  running: Action | null;
  notice: Notice | 'failed' | null;
}

/** The running action of one card, and the notice that the last one has left. One action at a time. */
export class CardActions<Action extends string, Notice extends string> extends Live<CardState<Action, Notice>> {
  constructor() {
    super({ running: null, notice: null });
  }

  start(): Off {
    return () => {};
  }

  /** The notice becomes what `work` resolves to, "failed" when it rejects, and until then `meanwhile`. */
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

import type { Off } from '../../../../shared/emitter.ts';
import { Live, useLive } from '../../kit/live.ts';
import {
  emptyReactionQueue,
  type ReactionQueueAction,
  type ReactionQueueState,
  type ReactionRequest,
  type SemanticEvent,
  semanticReactionReducer,
} from './reactionQueue.ts';

export class SemanticReactions extends Live<ReactionQueueState> {
  constructor() {
    super(emptyReactionQueue);
  }

  start(): Off {
    return () => {};
  }

  get request(): ReactionRequest | null {
    return this.state.active?.request ?? null;
  }

  readonly offer = (event: SemanticEvent): void => this.#apply({ type: 'offer', event, now: Date.now() });

  /** The sticker has ended or failed to load. */
  readonly finish = ({ request }: { request: ReactionRequest }): void =>
    this.#apply({ type: 'finish', nonce: request.nonce });

  /** The event no longer holds: its sticker stops. */
  readonly withdraw = (event: SemanticEvent): void => this.#apply({ type: 'withdraw', event });

  readonly interrupt = (): void => this.#apply({ type: 'interrupt' });

  #apply(action: ReactionQueueAction): void {
    this.become(semanticReactionReducer(this.state, action));
  }
}

export const useSemanticReactions = (): SemanticReactions => useLive(() => new SemanticReactions());

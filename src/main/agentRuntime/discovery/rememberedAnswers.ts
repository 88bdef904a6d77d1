import { statSync } from 'node:fs';
import type { Clock } from '../../../shared/clock.ts';

/** An answer expires, since the user can change a tool's plugins without changing its program. */
const rememberedForMs = 10 * 60_000;

/** Cache for the answers of tools, since starting one can take seconds. */
export class RememberedAnswers {
  readonly #clock: Pick<Clock, 'now'>;
  readonly #answers = new Map<string, { reason: string; until: number; answer: Promise<unknown> }>();

  constructor(clock: Pick<Clock, 'now'>) {
    this.#clock = clock;
  }

  /** Forgets the answers to all questions that begin with this text. */
  forget(beginning = ''): void {
    for (const question of this.#answers.keys()) if (question.startsWith(beginning)) this.#answers.delete(question);
  }

  /** `file` is the tool's program: when it has changed, the tool is asked again. */
  get<Answer>(question: string, file: string, ask: () => Promise<Answer>): Promise<Answer> {
    const now = this.#clock.now();
    const reason = `${file} ${stampOf(file)}`;
    const known = this.#answers.get(question);
    // A clock that was set back must not make an answer last for ever.
    const isFresh = known && known.reason === reason && known.until > now && known.until <= now + rememberedForMs;
    if (isFresh) return known.answer as Promise<Answer>;
    const answer = ask();
    this.#answers.set(question, { reason, until: now + rememberedForMs, answer });
    return answer;
  }
}

function stampOf(file: string): string {
  const state = statSync(file, { throwIfNoEntry: false });
  return state ? `${state.mtimeMs} ${state.size} ${state.ino}` : '';
}

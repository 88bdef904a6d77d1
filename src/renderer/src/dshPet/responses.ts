import type { Language, PetAction } from '../../../shared/values.ts';
import { type Pool, petTexts } from './texts.ts';

/** What the small pet plays and says at once, without waiting for the desktop. */
export interface Response {
  phase: string;
  pool: Pool;
}

const idleResponse: Response = { phase: 'received', pool: 'here' };

const localResponses = new Map<string, Response>([
  ['idle', idleResponse],
  ['received', { phase: 'received', pool: 'gotIt' }],
  ['working', { phase: 'recovering', pool: 'withYou' }],
  ['tooling', { phase: 'recovering', pool: 'keepGoing' }],
  ['needs_input', { phase: 'needs_input', pool: 'yourTurn' }],
  ['recovering', { phase: 'recovering', pool: 'retrying' }],
  ['completed', { phase: 'completed', pool: 'done' }],
  ['failed', { phase: 'recovering', pool: 'lookAgain' }],
  ['cancelled', { phase: 'received', pool: 'stopped' }],
]);

/** The answer to a touch, which depends on what the agent does. */
export const responseTo = (activity: string): Response => localResponses.get(activity) ?? idleResponse;

/** The answer to each action button of the panel. */
export const localActionResponses: Readonly<Record<PetAction, Response>> = {
  greet: { phase: 'received', pool: 'here' },
  start_work: { phase: 'tooling', pool: 'withYou' },
  celebrate: { phase: 'completed', pool: 'done' },
  check_in: { phase: 'received', pool: 'gotIt' },
  rest: { phase: 'idle', pool: 'stopped' },
};

/** Every phrase comes once before any comes again, and none twice in a row. */
export class PhraseBags {
  readonly #random: () => number;
  readonly #bags = new Map<string, { left: string[]; last?: string }>();

  constructor(random: () => number) {
    this.#random = random;
  }

  next(language: Language, pool: Pool): string {
    const key = `${language}:${pool}`;
    const bag = this.#bags.get(key) ?? { left: [] };
    this.#bags.set(key, bag);
    if (bag.left.length === 0) {
      bag.left = this.#shuffled(petTexts[language].phrases[pool]);
      const [first, second, ...others] = bag.left;
      if (first === bag.last && first !== undefined && second !== undefined) bag.left = [second, first, ...others];
    }
    bag.last = bag.left.shift() ?? '';
    return bag.last;
  }

  #shuffled(phrases: readonly string[]): string[] {
    const left = [...phrases];
    const mixed: string[] = [];
    while (left.length > 0) mixed.push(...left.splice(Math.floor(this.#random() * left.length), 1));
    return mixed;
  }
}

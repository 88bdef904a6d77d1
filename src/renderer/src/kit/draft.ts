import { Live, useLive } from './live.ts';

/** The text in a composer. Sending clears it at once; a rejected text returns, in front of what was typed since. */
export class Draft extends Live<string> {
  #isComposing = false;
  #returned = '';

  constructor() {
    super('');
  }

  start() {
    return () => {};
  }

  readonly write = (text: string): void => this.become(text);

  /** A rejected text waits until the input method has finished its word, which would be lost otherwise. */
  readonly setComposing = (isComposing: boolean): void => {
    this.#isComposing = isComposing;
    this.#giveBack();
  };

  /** Resolves to true when `take` accepted the text. */
  readonly send = async (take: (text: string) => Promise<boolean>): Promise<boolean> => {
    const text = this.state;
    if (!text.trim()) return false;
    this.become('');
    if (await take(text)) return true;
    this.#returned = text;
    this.#giveBack();
    return false;
  };

  #giveBack(): void {
    if (this.#isComposing || !this.#returned) return;
    const text = this.#returned;
    this.#returned = '';
    this.become(this.state ? `${text} ${this.state}` : text);
  }
}

export const useDraft = () => useLive(() => new Draft());

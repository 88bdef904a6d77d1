import { Live, useLive } from './live.ts';

/**
 * What the user is writing. A text that is sent leaves the field at once, so that whoever types on begins the next one.
 * When it is not taken, it comes back in front of that.
 */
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

  /** A word that an input method puts together would be lost if the text changed around it. */
  readonly setComposing = (isComposing: boolean): void => {
    this.#isComposing = isComposing;
    this.#giveBack();
  };

  /** True when the text was taken. */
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

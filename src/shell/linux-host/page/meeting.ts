/**
 * A page has two worlds, its own and its bridge's, with separate objects. They
 * start in random order, but before the first script of the page: so they can
 * agree unseen on a node that only they know, and exchange texts by its events.
 */

export type WorldName = 'page' | 'bridge';

const greeting = 'vantrel-greeting';

export class Meeting {
  readonly #own: WorldName;
  readonly #early: string[] = [];
  #place: EventTarget | undefined;

  constructor(own: WorldName) {
    this.#own = own;
  }

  /** Messages from before the worlds have met arrive when they do. */
  send(message: string): void {
    const other: WorldName = this.#own === 'page' ? 'bridge' : 'page';
    if (this.#place) this.#place.dispatchEvent(new CustomEvent(other, { detail: message }));
    else this.#early.push(message);
  }

  /** The first world waits for the greeting of the second, which brings the node along. */
  open(receive: (message: string) => void): void {
    const listen = (place: EventTarget) =>
      place.addEventListener(this.#own, (event) => receive((event as CustomEvent<string>).detail));
    const offered = new Text();
    listen(offered);
    const heard = !dispatchEvent(new MouseEvent(greeting, { relatedTarget: offered, cancelable: true }));
    const answer = (event: Event): void => {
      event.preventDefault();
      removeEventListener(greeting, answer);
      const place = (event as MouseEvent).relatedTarget!;
      listen(place);
      this.#settle(place);
    };
    if (heard) this.#settle(offered);
    else addEventListener(greeting, answer);
  }

  #settle(place: EventTarget): void {
    this.#place = place;
    for (const message of this.#early.splice(0)) this.send(message);
  }
}

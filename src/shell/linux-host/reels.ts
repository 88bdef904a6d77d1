import GLib from 'gi://GLib?version=2.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import type { FilmSheet, ReelOrder, ReelPicture } from '../../shared/reels.ts';
import type { Point } from '../desktop.ts';
import type { ClearPage, Cover } from './clearPage.ts';

interface KeptPicture extends Cover {
  milliseconds: number;
}

/** A page that forgets to end a film is seen again after this time. */
const longest = 10_000;

/** What a page repeats, kept as pictures: to show one takes a tenth of what the page needs to draw it. */
export class Reels {
  readonly #page: ClearPage;
  readonly #reels = new Map<number, KeptPicture[]>();
  readonly #films = new Map<string, KeptPicture[]>();
  #timer: number | null = null;
  /** The reel that was asked for last. */
  #shown: number | null = null;

  constructor(view: WebKit2.WebView, page: ClearPage) {
    this.#page = page;
    const content = view.get_user_content_manager();
    const keep = <Kept>(name: string, take: (kept: Kept) => Promise<void>) => {
      content.connect(`script-message-with-reply-received::${name}`, (_, message, reply) => {
        take(JSON.parse(message.to_string())).then(
          () => reply.return_value(message),
          (error) => reply.return_error_message(String(error)),
        );
        return true;
      });
      content.register_script_message_handler_with_reply(name, null);
    };
    keep('reelPicture', (picture: ReelPicture) => this.#record(picture));
    keep('film', (sheet: FilmSheet) => this.#keepFilm(sheet));
    content.connect('script-message-received::reel', (_, result) =>
      this.#obey(JSON.parse(result.get_js_value().to_string())),
    );
    content.register_script_message_handler('reel');
    view.connect('load-changed', (_, event: number) => {
      if (event !== WebKit2.LoadEvent.STARTED) return;
      this.stop();
      this.#reels.clear();
      this.#films.clear();
    });
  }

  stop(): void {
    this.#endTimer();
    this.#page.cover(undefined);
  }

  #endTimer(): void {
    if (this.#timer !== null) GLib.source_remove(this.#timer);
    this.#timer = null;
  }

  async #record(picture: ReelPicture): Promise<void> {
    const surface = await this.#page.copyNext(picture.place);
    const reel = this.#reels.get(picture.reel) ?? [];
    reel[picture.drawing] = { ...picture, surface };
    this.#reels.set(picture.reel, reel);
  }

  async #keepFilm({ url, corner, side, across, times }: FilmSheet): Promise<void> {
    const rows = Math.ceil(times.length / across);
    const surface = await this.#page.copyUnseen({ ...corner, width: across * side, height: rows * side });
    const film = times.map((milliseconds, drawing) => {
      const from = { x: side * (drawing % across), y: side * Math.floor(drawing / across) };
      return { surface, from, place: { x: 0, y: 0, width: side, height: side }, milliseconds };
    });
    this.#films.set(url, film);
  }

  #obey(order: ReelOrder): void {
    if ('play' in order) this.#play(order.play);
    else if ('showFilm' in order) this.#showFilm(this.#films.get(order.showFilm) ?? [], order.corner);
    else if ('endFilm' in order) this.#endFilm();
    else if ('forget' in order) this.#reels.delete(order.forget);
    else if ('forgetFilm' in order) this.#films.delete(order.forgetFilm);
    else if (order.stop === this.#shown) this.stop();
  }

  #play(reel: number): void {
    this.#shown = reel;
    this.#show(this.#reels.get(reel) ?? [], 0);
  }

  #showFilm(film: KeptPicture[], { x, y }: Point): void {
    this.#shown = null;
    const pictures = film.map((picture) => ({ ...picture, place: { ...picture.place, x, y } }));
    // The page says when it is over.
    const last = pictures.pop();
    if (last) this.#show([...pictures, { ...last, milliseconds: longest }], 0);
  }

  #endFilm(): void {
    this.#endTimer();
    void this.#page.uncoverWithNext();
  }

  #show(reel: KeptPicture[], index: number): void {
    this.#endTimer();
    const picture = reel[index];
    this.#page.cover(picture);
    if (!picture) return;
    this.#timer = GLib.timeout_add(GLib.PRIORITY_DEFAULT, picture.milliseconds, () => {
      this.#timer = null;
      this.#show(reel, index + 1);
      return GLib.SOURCE_REMOVE;
    });
  }
}

import GLib from 'gi://GLib?version=2.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import type cairo from 'cairo';
import type { ReelOrder, ReelPicture } from '../../shared/reels.ts';
import type { ClearPage } from './clearPage.ts';

interface KeptPicture extends ReelPicture {
  surface: cairo.Surface;
}

/** What a page repeats, kept as pictures: to show one takes a tenth of what the page needs to draw it. */
export class Reels {
  readonly #page: ClearPage;
  readonly #reels = new Map<number, KeptPicture[]>();
  #timer: number | null = null;

  constructor(view: WebKit2.WebView, page: ClearPage) {
    this.#page = page;
    const content = view.get_user_content_manager();
    content.connect('script-message-with-reply-received::reelPicture', (_, message, reply) => {
      this.#record(JSON.parse(message.to_string())).then(
        () => reply.return_value(message),
        (error) => reply.return_error_message(String(error)),
      );
      return true;
    });
    content.register_script_message_handler_with_reply('reelPicture', null);
    content.connect('script-message-received::reel', (_, result) =>
      this.#obey(JSON.parse(result.get_js_value().to_string())),
    );
    content.register_script_message_handler('reel');
    view.connect('load-changed', (_, event: number) => {
      if (event !== WebKit2.LoadEvent.STARTED) return;
      this.stop();
      this.#reels.clear();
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

  #obey(order: ReelOrder): void {
    if ('play' in order) this.#show(this.#reels.get(order.play) ?? [], 0);
    else if ('stop' in order) this.stop();
    else this.#reels.delete(order.forget);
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

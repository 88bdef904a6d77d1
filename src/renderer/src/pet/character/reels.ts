import type { Off } from '../../../../shared/emitter.ts';
import type { ReelKeeper, ReelPicture } from '../../../../shared/reels.ts';
import type { PageTime } from '../gestures/turns.ts';
import { playFilm } from './playFilm.ts';

/** Drawings that follow one another, each for its time. The last of several is the pet at rest, as it stays. */
export interface Reel {
  times: readonly number[];
  show(drawing: number): void;
}

/** The page in which the reels are shown. */
export interface ReelPage {
  /** The same text whenever the page looks the same; null while it moves by itself. */
  look(): string | null;
  /** Where the reels are seen. */
  place(): ReelPicture['place'];
  /** Tells of every change but those that are made in `own`. */
  watch(changed: () => void): { own(change: () => void): void; end: Off };
}

/** What the desktop has of a reel. */
interface Take {
  id: number;
  /** The drawings of which there is a true picture. */
  kept: Set<number>;
}

/** So many pictures the desktop keeps, at some 130 kilobytes each. */
const most = 100;
const nothing = () => {};
const neededOf = (times: Reel['times']) => Math.max(1, times.length - 1);

/**
 * Shows what the pet repeats. While the page draws it, the desktop takes pictures. From then on it shows these whenever
 * the page looks the same, and nothing has to be drawn.
 */
export class Reels {
  readonly #keeper: ReelKeeper | undefined;
  readonly #time: PageTime;
  readonly #page: ReelPage;
  /** By the name of the reel and the look of the page. The one that was used last is the last. */
  readonly #takes = new Map<string, Take>();
  #lastId = 0;
  #freeAt = 0;

  constructor({ keeper, time, page }: { keeper: ReelKeeper | undefined; time: PageTime; page: ReelPage }) {
    this.#keeper = keeper;
    this.#time = time;
    this.#page = page;
  }

  /** Shows a reel once, as soon as no other one is running. The same name stands for the same drawings. */
  play(name: string, reel: Reel, over = nothing): Off {
    let end = nothing;
    const begin = () => {
      const look = this.#keeper ? this.#page.look() : null;
      const title = look && `${name} ${look}`;
      end = this.#replay(title, reel.times, over) ?? this.#draw(title, reel, over);
    };
    const wait = this.#freeAt - this.#time.now();
    if (wait > 0) end = this.#time.after(wait, begin);
    else begin();
    return () => end();
  }

  /** Shows the pictures of a reel, if there are any. */
  #replay(title: string | null, times: Reel['times'], over: () => void): Off | null {
    const take = title !== null && this.#takes.get(title);
    if (!take || take.kept.size < neededOf(times)) return null;
    this.#remember(title, take);
    this.#keeper?.play(take.id);
    const stop = () => this.#keeper?.stop(take.id);
    const watch = this.#page.watch(() => {
      watch.end();
      stop();
    });
    return this.#occupy(times, watch.end, over, stop);
  }

  /** Has the page show a reel. Without a title there will be no pictures of it. */
  #draw(title: string | null, { times, show }: Reel, over: () => void): Off {
    if (title === null) return playFilm(times, show, this.#time, over);
    const take = this.#takes.get(title) ?? { id: ++this.#lastId, kept: new Set() };
    this.#remember(title, take);
    let [shown, isTrue] = [-1, true];
    const spoil = () => {
      isTrue = false;
    };
    const watch = this.#page.watch(spoil);
    const showNext = (drawing: number) => {
      watch.own(() => show(drawing));
      shown = drawing;
      if (!isTrue || drawing === neededOf(times) || take.kept.has(drawing)) return;
      const picture = { reel: take.id, drawing, place: this.#page.place(), milliseconds: times[drawing]! };
      this.#keeper?.record(picture).then(() => {
        // One that comes late may show the next drawing. It is taken again the next time.
        if (isTrue && shown === drawing) take.kept.add(drawing);
      }, nothing);
    };
    const end = playFilm(times, showNext, this.#time);
    const finish = () => {
      watch.end();
      spoil();
    };
    return this.#occupy(times, finish, over, end);
  }

  /** Runs for as long as a reel takes. `stop` only if it is ended before. */
  #occupy(times: readonly number[], finish: () => void, over: () => void, stop: () => void): Off {
    const length = times.reduce((sum, time) => sum + time, 0);
    this.#freeAt = this.#time.now() + length;
    let isRunning = true;
    const end = () => {
      isRunning = false;
      finish();
    };
    const timer = this.#time.after(length, () => {
      end();
      over();
    });
    return () => {
      if (!isRunning) return;
      this.#freeAt = 0;
      timer();
      end();
      stop();
    };
  }

  #remember(title: string, take: Take): void {
    this.#takes.delete(title);
    this.#takes.set(title, take);
    let pictures = 0;
    for (const [each, { id, kept }] of [...this.#takes].reverse()) {
      pictures += Math.max(1, kept.size);
      if (pictures <= most) continue;
      this.#takes.delete(each);
      this.#keeper?.forget(id);
    }
  }
}

/*
 * Lets code in one world call functions of the other through JSON texts. Events are dispatched
 * synchronously, so the other side has received, answered and posted its outcome before `#post`
 * returns, and `call` can hand back a plain result. Both worlds run this code: what one packs the
 * other unpacks, and the side that owns a function or promise gives out its id. Until the worlds
 * have met, the texts wait in `Meeting` and a call returns undefined.
 */
import { messageOf } from '../../../shared/messageOf.ts';
import type { DraggedFiles } from './draggedFiles.ts';
import { Meeting, type WorldName } from './meeting.ts';

type AnyFunction = (...args: unknown[]) => unknown;

type Counterpart = ['function' | 'promise' | 'file', number] | ['undefined'];
type Outcome = { returned?: unknown } | { thrown: string };
type Message =
  | { call: string | number; args: unknown[] }
  | { settled: number; value?: unknown; error?: string }
  | { forgotten: number }
  | Outcome;

const mark = '\u0000crossing';

/**
 * Carries calls between the two worlds of a page. Plain data is copied;
 * functions, promises and dropped files get a counterpart on the other side.
 */
export class Crossing {
  readonly #meeting: Meeting;
  readonly #files: DraggedFiles;
  #lastId = 0;
  readonly #offered: Map<string | number, AnyFunction>;
  readonly #ids = new WeakMap<AnyFunction, number>();
  /**
   * Weak, so that an unused counterpart can be collected and its owner told to let go of the
   * function.
   */
  readonly #taken = new Map<number, WeakRef<AnyFunction>>();
  readonly #awaited = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #unused = new FinalizationRegistry<number>((id) => this.#forget(id));
  #outcome: Outcome | undefined;

  /** `offered`: what the other world may call by name. */
  constructor(own: WorldName, files: DraggedFiles, offered: Record<string, (...args: never[]) => unknown>) {
    this.#files = files;
    this.#offered = new Map(Object.entries(offered as Record<string, AnyFunction>));
    this.#meeting = new Meeting(own);
    // Opening may deliver waiting calls at once, so `#offered` and `#meeting` must be set by then.
    this.#meeting.open((text) => this.#receive(text));
  }

  /** Returns or throws what the function in the other world does. */
  call(callee: string | number, ...args: unknown[]): unknown {
    this.#post({ call: callee, args });
    const outcome = this.#outcome;
    // Cleared so that no later call can take this outcome for its own.
    this.#outcome = undefined;
    if (outcome && 'thrown' in outcome) throw new Error(outcome.thrown);
    return outcome?.returned;
  }

  #post(message: Message): void {
    this.#meeting.send(JSON.stringify(message, (_, value) => this.#pack(value)));
  }

  #receive(text: string): void {
    const message = JSON.parse(text, (_, value) => this.#unpack(value)) as Message;
    if ('call' in message) this.#answer(message.call, message.args);
    else if ('forgotten' in message) this.#offered.delete(message.forgotten);
    else if ('settled' in message) this.#settle(message.settled, message.value, message.error);
    else this.#outcome = message;
  }

  #answer(callee: string | number, args: unknown[]): void {
    try {
      const returned = this.#offered.get(callee)?.(...args);
      // Inside the `try`, so that a result that JSON cannot hold, such as a cyclic object, reaches
      // the caller as an error.
      this.#post({ returned });
    } catch (error) {
      this.#post({ thrown: messageOf(error) });
    }
  }

  #settle(id: number, value: unknown, error: string | undefined): void {
    const awaited = this.#awaited.get(id);
    this.#awaited.delete(id);
    if (error === undefined) awaited?.resolve(value);
    else awaited?.reject(new Error(error));
  }

  #pack(value: unknown): unknown {
    const counterpart = this.#counterpartOf(value);
    return counterpart ? { [mark]: counterpart } : value;
  }

  #counterpartOf(value: unknown): Counterpart | undefined {
    // JSON would drop undefined from objects and turn it into null in arrays. After `{ returned:
    // undefined }` the other side gets `{}`, which `call` reads as undefined.
    if (value === undefined) return ['undefined'];
    if (typeof value === 'function') return ['function', this.#idOf(value as AnyFunction)];
    if (value instanceof Promise) return ['promise', this.#follow(value)];
    // A file that is not from a drag has number -1 and arrives as an empty one without a name.
    if (value instanceof File) return ['file', this.#files.numberOf(value)];
    return undefined;
  }

  #idOf(own: AnyFunction): number {
    const id = this.#ids.get(own) ?? ++this.#lastId;
    this.#ids.set(own, id);
    // Set again each time, because the other side may have forgotten this id since. The entry
    // keeps the function alive until then.
    this.#offered.set(id, own);
    return id;
  }

  #follow(promise: Promise<unknown>): number {
    // Promises share the counter with functions, but get a new id at each crossing.
    const settled = ++this.#lastId;
    promise.then(
      (value) => this.#post({ settled, value }),
      (error) => this.#post({ settled, error: messageOf(error) }),
    );
    return settled;
  }

  #unpack(value: unknown): unknown {
    // `JSON.parse` revives from the inside out, so the pair under the mark is complete here.
    if (typeof value !== 'object' || value === null || !(mark in value)) return value;
    const [kind, id] = value[mark] as Counterpart;
    if (kind === 'undefined') return undefined;
    if (kind === 'file') return this.#files.numbered(id);
    if (kind === 'function') return this.#take(id);
    const awaited = Promise.withResolvers<unknown>();
    this.#awaited.set(id, awaited);
    return awaited.promise;
  }

  #take(id: number): AnyFunction {
    const known = this.#taken.get(id)?.deref();
    // The same function stays the same object here, so comparing works, as for removing a
    // listener.
    if (known) return known;
    const counterpart = Object.freeze((...args: unknown[]) => this.call(id, ...args));
    this.#taken.set(id, new WeakRef(counterpart));
    this.#unused.register(counterpart, id);
    return counterpart;
  }

  /** The counterpart was garbage-collected. If the function has come across again, there is a new one. */
  #forget(id: number): void {
    if (this.#taken.get(id)?.deref()) return;
    this.#taken.delete(id);
    this.#post({ forgotten: id });
  }
}

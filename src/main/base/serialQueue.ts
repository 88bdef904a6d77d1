/** Runs what it is given one at a time, in order. A failure reaches its own caller only. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve();

  run<Result>(operation: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#tail.then(operation);
    this.#tail = result.catch(() => {});
    return result;
  }
}

/** The files of the drag that is over the page, known to both of its worlds by the same numbers. */
export class DraggedFiles {
  readonly #numbers = new WeakMap<File, number>();
  #files = new Map<number, File>();
  #last = 0;

  start(names: string[]): File[] {
    const files = names.map((name) => new File([], name));
    this.#files = new Map(files.map((file) => [++this.#last, file]));
    for (const [number, file] of this.#files) this.#numbers.set(file, number);
    return files;
  }

  numberOf(file: File): number {
    return this.#numbers.get(file) ?? 0;
  }

  numbered(number: number): File {
    return this.#files.get(number) ?? new File([], '');
  }
}

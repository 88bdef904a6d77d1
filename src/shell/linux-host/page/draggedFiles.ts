/** The files of the drag that is over the page, known to both of its worlds by the same numbers. */
export class DraggedFiles {
  readonly #numbers = new WeakMap<File, number>();
  #files: File[] = [];
  /** The first number of this drag. They go on from drag to drag, so that no file is taken for one of an earlier drag. */
  #before = 0;

  get all(): readonly File[] {
    return this.#files;
  }

  start(names: string[]): void {
    this.#before += this.#files.length;
    this.#files = names.map((name) => new File([], name));
    this.recognise(this.#files);
  }

  /** Gives other objects for the same files the same numbers. They come in the same order. */
  recognise(files: Iterable<File>): void {
    let number = this.#before;
    for (const file of files) this.#numbers.set(file, number++);
  }

  numberOf(file: File): number {
    return this.#numbers.get(file) ?? -1;
  }

  numbered(number: number): File {
    return this.#files[number - this.#before] ?? new File([], '');
  }
}

import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';

/** The file descriptor at which main connects the pipe. */
const mainPipe = 3;

/** Replaces the descriptor by a copy that child processes do not inherit: web processes must not get it. */
function makePipePrivate(): number {
  const list = Gio.UnixFDList.new();
  const own = list.get(list.append(mainPipe));
  new Gio.UnixInputStream({ fd: mainPipe, close_fd: true }).close(null);
  return own;
}

/** Lines to and from main. */
export class Pipe {
  readonly #input: Gio.DataInputStream;
  readonly #output: Gio.DataOutputStream;

  constructor() {
    const fd = makePipePrivate();
    this.#input = new Gio.DataInputStream({ base_stream: new Gio.UnixInputStream({ fd, close_fd: false }) });
    this.#output = new Gio.DataOutputStream({ base_stream: new Gio.UnixOutputStream({ fd, close_fd: false }) });
  }

  write(line: string): void {
    this.#output.put_string(line, null);
  }

  /** `end` runs when main has ended, also by a crash. */
  read(receive: (line: string) => void, end: () => void): void {
    this.#input.read_line_async(GLib.PRIORITY_DEFAULT, null, (_, result) => {
      const line = this.#finish(result);
      if (line === null) {
        end();
        return;
      }
      this.read(receive, end);
      receive(line);
    });
  }

  #finish(result: Gio.AsyncResult): string | null {
    try {
      return this.#input.read_line_finish_utf8(result)[0];
    } catch {
      return null;
    }
  }
}

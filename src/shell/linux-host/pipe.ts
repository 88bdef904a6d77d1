import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';

/** Lines to and from main, over the descriptor that it hands to this process. */
export class Pipe {
  readonly #input = new Gio.DataInputStream({ base_stream: new Gio.UnixInputStream({ fd: 3, close_fd: false }) });
  readonly #output = new Gio.DataOutputStream({ base_stream: new Gio.UnixOutputStream({ fd: 3, close_fd: false }) });

  write(line: string): void {
    this.#output.put_string(line, null);
  }

  read(receive: (line: string) => void, end: () => void): void {
    this.#input.read_line_async(GLib.PRIORITY_DEFAULT, null, (_, result) => {
      const [line] = this.#input.read_line_finish_utf8(result);
      if (line === null) return end();
      this.read(receive, end);
      receive(line);
    });
  }
}

import type Gio from 'gi://Gio?version=2.0';

type Done = (source: unknown, result: Gio.AsyncResult) => void;

/** Makes a promise of an asynchronous call of GLib. These call `done`, and have a second function to read the result. */
export const promised = <Answer>(
  start: (done: Done) => void,
  finish: (result: Gio.AsyncResult) => Answer,
): Promise<Answer> =>
  new Promise((resolve, reject) => {
    start((_, result) => {
      try {
        resolve(finish(result));
      } catch (error) {
        reject(error);
      }
    });
  });

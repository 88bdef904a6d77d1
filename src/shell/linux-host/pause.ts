/*
 * Turns a GLib timeout that fires once into a promise to await.
 */
import GLib from 'gi://GLib?version=2.0';

export const pause = (milliseconds: number): Promise<void> =>
  new Promise((resolve) => {
    GLib.timeout_add(GLib.PRIORITY_DEFAULT, milliseconds, () => {
      resolve();
      return GLib.SOURCE_REMOVE;
    });
  });

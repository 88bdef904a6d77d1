/** What passes between the bridge of a page and the desktop under it, as JSON. */

/** Arguments of a call. An object leaves out those that are undefined, where a list would turn them into null. */
export type PackedArguments = ArrayLike<unknown>;

export const packArguments = (args: unknown[]): PackedArguments => ({ ...args, length: args.length });

export type ConsoleLevel = 'debug' | 'info' | 'warning' | 'error';

export type FromPage =
  | { invoke: string; args: PackedArguments; call: number }
  | { send: string; args: PackedArguments }
  /** Something that the page wrote on its console. */
  | { print: string; level: ConsoleLevel };

/** The pointer over a window that lets clicks through: inside of the page, and on the screen. */
export interface PointerPlace {
  x: number;
  y: number;
  screenX: number;
  screenY: number;
  /** Those that are pressed, as pointer events count them. */
  buttons: number;
}

/** Variables of a page's styles: how many pixels of the desktop, and how many of the display, are one of its own. */
export const scaleVariables = { zoom: '--desktop-zoom', pixelRatio: '--desktop-pixel-ratio' };

export type ToPage =
  | { answer: number; value?: unknown; error?: string }
  | { push: string; args: PackedArguments }
  | { pointer: PointerPlace | null }
  | { forwarding: boolean }
  /** The page shall tell when it has drawn itself at this size. */
  | { size: { width: number; height: number } }
  /** Meanwhile the page shows only what it has at both sizes of its window. */
  | { isResizing: boolean }
  /** Absolute paths of the files that are dragged over the page. */
  | { dragged: string[] };

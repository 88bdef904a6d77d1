/** The JSON messages between a page's bridge and the desktop shell. */

/** Arguments as an object instead of an array: JSON omits `undefined` in objects, but turns it into null in arrays. */
export type PackedArguments = ArrayLike<unknown>;

export const packArguments = (args: unknown[]): PackedArguments => ({ ...args, length: args.length });

export type ConsoleLevel = 'debug' | 'info' | 'warning' | 'error';

export type FromPage =
  | { invoke: string; args: PackedArguments; call: number }
  | { send: string; args: PackedArguments }
  /** Output of the page's console. */
  | { print: string; level: ConsoleLevel };

/** The pointer over a click-through window, which gets no pointer events: in page and screen coordinates. */
export interface PointerPlace {
  x: number;
  y: number;
  screenX: number;
  screenY: number;
  /** The pressed buttons, as in `PointerEvent.buttons`. */
  buttons: number;
}

/** CSS variables with the size of a page's pixel, in pixels of the desktop and of the display. */
export const scaleVariables = { zoom: '--desktop-zoom', pixelRatio: '--desktop-pixel-ratio' };

export type ToPage =
  | { answer: number; value?: unknown; error?: string }
  | { push: string; args: PackedArguments }
  | { pointer: PointerPlace | null }
  | { forwarding: boolean }
  /** Asks the page to report when it has drawn itself at this size. */
  | { size: { width: number; height: number } }
  /** While true, the page hides what does not fit both the old and the new size. */
  | { isResizing: boolean }
  /** Absolute paths of files that are being dragged over the page. */
  | { dragged: string[] };

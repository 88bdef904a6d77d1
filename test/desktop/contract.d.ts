import type { Desktop, DesktopWindow, Point } from '../../src/shell/desktop.ts';
/** A desktop to try, and someone who does on it what only a user or a page can do. */
export interface Trial {
  desktop: Desktop;
  /** Options that make a window's page obey the functions below. */
  bridge: string;
  invoke(window: DesktopWindow, channel: string, ...args: unknown[]): Promise<unknown>;
  tell(window: DesktopWindow, channel: string, ...args: unknown[]): void;
  /** The page follows a link. */
  visit(window: DesktopWindow, url: string): void;
  /** What the page has heard on the channel "news". */
  heard(window: DesktopWindow): unknown[][];
  pointAt(place: Point): Promise<void>;
  pressShortcut(accelerator: string): Promise<void>;
  pressEscape(): Promise<void>;
  end(): Promise<void>;
}
/** What the application relies on, whatever desktop it runs on. */
export declare function desktopContract(open: () => Promise<Trial>): void;

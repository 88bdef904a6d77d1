import type { WindowRole } from '../../shared/channels/row.ts';
import type { DesktopWindow, WindowOptions } from '../../shell/desktop.ts';

/** Opens windows that show one of our pages. */
export interface PageWindows {
  /** Creates a hidden window with its bridge: its page may call main and gets the pushes. */
  open(role: WindowRole, options: Omit<WindowOptions, 'role' | 'bridge' | 'devTools'>): DesktopWindow;
  /** Loads the page of the window's role. Rejects when that fails. */
  loadRendererPage(window: DesktopWindow, query?: Record<string, string>): Promise<void>;
  /** Shows what the page writes to its console, after a name such as "[pet]". */
  forwardRendererConsole(window: DesktopWindow, name: string): void;
}

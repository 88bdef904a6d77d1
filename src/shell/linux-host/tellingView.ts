import GObject from 'gi://GObject?version=2.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import type cairo from 'cairo';

/** Calls `changes` whenever its page has changed, also outside of the window's shape, where GTK draws nothing. */
export interface TellingView extends WebKit2.WebView {
  changes: (() => void) | undefined;
}

export const TellingView: new (properties: Record<string, unknown>) => TellingView = GObject.registerClass(
  { GTypeName: 'TellingView' },
  class extends WebKit2.WebView {
    changes: (() => void) | undefined;

    override vfunc_queue_draw_region(region: cairo.Region): void {
      this.changes?.();
      super.vfunc_queue_draw_region(region);
    }
  },
);

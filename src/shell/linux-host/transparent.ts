import type Gtk from 'gi://Gtk?version=3.0';

export function makeTransparent(window: Gtk.Window): void {
  const visual = window.get_screen().get_rgba_visual();
  if (visual) window.set_visual(visual);
  window.set_app_paintable(true);
}

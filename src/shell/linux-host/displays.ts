import Gdk from 'gi://Gdk?version=3.0';
import type { Display, Point, Rectangle } from '../desktop.ts';
import type { Displays } from './protocol.ts';

const copy = ({ x, y, width, height }: Rectangle): Rectangle => ({ x, y, width, height });

const gdkDisplay = (): Gdk.Display => {
  const display = Gdk.Display.get_default();
  if (!display) throw new Error('no display');
  return display;
};

export function readDisplays(): Displays {
  const display = gdkDisplay();
  const all: Display[] = [];
  let primary = 0;
  for (let index = 0; index < display.get_n_monitors(); index++) {
    const monitor = display.get_monitor(index);
    const id = index + 1;
    if (monitor === display.get_primary_monitor()) primary = id;
    all.push({
      id,
      bounds: copy(monitor.get_geometry()),
      workArea: copy(monitor.get_workarea()),
      scaleFactor: monitor.get_scale_factor(),
      rotation: 0,
    });
  }
  return { all, primary };
}

export function readCursor(): Point {
  const [, x, y] = gdkDisplay().get_default_seat().get_pointer().get_position();
  return { x, y };
}

// Takes the place of xdotool in a GNOME on Wayland, where only the shell itself can move the pointer.
// The shell has to run in its unsafe mode, which allows `Eval`.
imports.gi.versions.Gdk = '3.0';
const { Gdk, Gio, GLib } = imports.gi;

const bus = Gio.bus_get_sync(Gio.BusType.SESSION, null);
function inShell(code) {
  const name = 'org.gnome.Shell';
  const answer = bus.call_sync(
    name,
    '/org/gnome/Shell',
    name,
    'Eval',
    new GLib.Variant('(s)', [code]),
    null,
    Gio.DBusCallFlags.NONE,
    -1,
    null,
  );
  const [isDone, result] = answer.recursiveUnpack();
  if (!isDone) throw new Error(`${code}: ${result}`);
  return result;
}

const device = (kind) => `(global.${kind}OfTests ??=
  global.stage.context.get_backend().get_default_seat().create_virtual_device(${kind === 'mouse' ? 0 : 1}))`;
const inMilliseconds = (milliseconds) => GLib.usleep(milliseconds * 1000);
/** From the buttons of X to those of the shell. */
const buttons = { 1: 1, 2: 2, 3: 3 };
const press = (button, isDown) => inShell(`${device('mouse')}.notify_button(0, ${buttons[button]}, ${isDown ? 1 : 0})`);
const keys = { ctrl: 'Control_L', alt: 'Alt_L', shift: 'Shift_L' };
const pressKey = (name, isDown) =>
  inShell(`${device('keyboard')}.notify_keyval(0, ${Gdk.keyval_from_name(keys[name] ?? name)}, ${isDown ? 1 : 0})`);

const orders = {
  mousemove: (x, y) => inShell(`${device('mouse')}.notify_absolute_motion(0, ${x}, ${y})`),
  sleep: (seconds) => inMilliseconds(Number(seconds) * 1000),
  mousedown: (button) => press(button, true),
  mouseup: (button) => press(button, false),
  /** Each argument is one chord, such as "ctrl+a". */
  key(...chords) {
    // Programs miss the first key of a new keyboard.
    if (inShell(`String(global.keyboardOfTests === undefined)`) === '"true"') {
      pressKey('shift', true);
      pressKey('shift', false);
      inMilliseconds(300);
    }
    for (const chord of chords) {
      const names = chord.split('+');
      for (const name of names) pressKey(name, true);
      inMilliseconds(20);
      for (const name of names.reverse()) pressKey(name, false);
    }
  },
  /** Always the number of an ordinary window: here nobody can find out what is under the pointer. */
  getmouselocation: () => print('WINDOW=4294967295'),
};

for (let words = [...ARGV]; words.length; ) {
  const [name] = words.splice(0, 1);
  const next = words.findIndex((word) => word in orders);
  orders[name](...words.splice(0, next < 0 ? words.length : next));
}

import Gdk from 'gi://Gdk?version=3.0';
import type WebKit2 from 'gi://WebKit2?version=4.1';

const { CONTROL_MASK, SHIFT_MASK, MOD1_MASK } = Gdk.ModifierType;

const undo = 'Undo';
const redo = 'Redo';
const commands: Readonly<Record<string, string>> = {
  [`z ${CONTROL_MASK}`]: undo,
  [`z ${CONTROL_MASK | SHIFT_MASK}`]: redo,
  [`y ${CONTROL_MASK}`]: redo,
};

/** Undoes and redoes what was typed. WebKitGTK can do both, but has no keys for them. */
export function followUndoKeys(view: WebKit2.WebView): void {
  view.connect('key-press-event', (_, event: Gdk.Event) => {
    const [, key] = event.get_keyval();
    const [, state] = event.get_state();
    const held = state & (CONTROL_MASK | SHIFT_MASK | MOD1_MASK);
    // With Caps Lock the letter is a capital one.
    const command = commands[`${String.fromCharCode(key).toLowerCase()} ${held}`];
    if (command) view.execute_editing_command(command);
    return command !== undefined;
  });
}

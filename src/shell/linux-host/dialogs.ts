import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import type { FileFilter, MessageBoxOptions } from '../desktop.ts';
import type { FileDialogOptions } from './protocol.ts';

const icons: Record<MessageBoxOptions['type'], number> = {
  none: Gtk.MessageType.OTHER,
  info: Gtk.MessageType.INFO,
  warning: Gtk.MessageType.WARNING,
  error: Gtk.MessageType.ERROR,
  question: Gtk.MessageType.QUESTION,
};

/** Shows a dialog. Resolves to the response id of the pressed button, or to a negative one when the dialog was closed. */
function ask<Dialog extends Gtk.Dialog>(dialog: Dialog, parent: Gtk.Window | null): Promise<number> {
  // A modal dialog blocks all windows of its group: here only its parent.
  const group = new Gtk.WindowGroup();
  if (parent) group.add_window(parent);
  group.add_window(dialog);
  dialog.set_transient_for(parent);
  dialog.set_modal(parent !== null);
  if (!parent) dialog.set_keep_above(true);
  return new Promise((resolve) => {
    dialog.connect('response', (_, answer: number) => resolve(answer));
    // Keeps GTK from destroying the dialog before the caller has read it.
    dialog.connect('delete-event', () => true);
    dialog.show_all();
  });
}

export async function showMessageBox(parent: Gtk.Window | null, options: MessageBoxOptions): Promise<number> {
  const { type, title, message, detail = null, buttons, defaultId = 0, cancelId = 0 } = options;
  const dialog = new Gtk.MessageDialog({ message_type: icons[type], title, text: message, secondary_text: detail });
  for (const [index, label] of buttons.entries()) dialog.add_button(label, index);
  dialog.set_default_response(defaultId);
  const answer = await ask(dialog, parent);
  dialog.destroy();
  return answer < 0 ? cancelId : answer;
}

const filterOf = ({ name, extensions }: FileFilter): Gtk.FileFilter => {
  const filter = new Gtk.FileFilter();
  filter.set_name(name);
  for (const extension of extensions) {
    const letters = [...extension].map((letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
    filter.add_pattern(extension === '*' ? '*' : `*.${letters.join('')}`);
  }
  return filter;
};

/** The user's folder for documents, or the home folder if there is none. */
const documents = (): string => {
  const folder = GLib.get_user_special_dir(GLib.UserDirectory.DIRECTORY_DOCUMENTS);
  return folder && GLib.file_test(folder, GLib.FileTest.IS_DIR) ? folder : GLib.get_home_dir();
};

export async function showSaveDialog(parent: Gtk.Window | null, options: FileDialogOptions): Promise<string | null> {
  const { title = '', defaultPath, filters = [] } = options;
  const dialog = new Gtk.FileChooserDialog({ title, action: Gtk.FileChooserAction.SAVE });
  dialog.add_button(Gtk.STOCK_CANCEL, Gtk.ResponseType.CANCEL);
  dialog.add_button(Gtk.STOCK_SAVE, Gtk.ResponseType.ACCEPT);
  dialog.set_default_response(Gtk.ResponseType.ACCEPT);
  dialog.set_do_overwrite_confirmation(true);
  if (defaultPath) {
    dialog.set_current_folder(defaultPath.includes('/') ? GLib.path_get_dirname(defaultPath) : documents());
    dialog.set_current_name(GLib.path_get_basename(defaultPath));
  }
  for (const filter of filters) dialog.add_filter(filterOf(filter));
  const extensions = filters.flatMap((filter) => filter.extensions);
  dialog.connect('response', (_, answer: number) => {
    const name = dialog.get_current_name();
    const isComplete = extensions.some(
      (extension) => extension === '*' || name.toLowerCase().endsWith(`.${extension}`),
    );
    if (answer !== Gtk.ResponseType.ACCEPT || isComplete || !extensions[0]) return;
    // Accepts again with the complete name, so that the dialog asks before it replaces that file.
    dialog.stop_emission_by_name('response');
    dialog.set_current_name(`${name}.${extensions[0]}`);
    dialog.response(answer);
  });
  const accepted = (await ask(dialog, parent)) === Gtk.ResponseType.ACCEPT;
  const path = accepted ? dialog.get_filename() : null;
  dialog.destroy();
  return path;
}

export async function showOpenFolderDialog(
  parent: Gtk.Window | null,
  options: FileDialogOptions,
): Promise<string | null> {
  const { title = '', message, defaultPath, createDirectory = false } = options;
  const dialog = new Gtk.FileChooserDialog({ title, action: Gtk.FileChooserAction.SELECT_FOLDER });
  dialog.add_button(Gtk.STOCK_CANCEL, Gtk.ResponseType.CANCEL);
  dialog.add_button(Gtk.STOCK_OPEN, Gtk.ResponseType.ACCEPT);
  dialog.set_default_response(Gtk.ResponseType.ACCEPT);
  dialog.set_create_folders(createDirectory);
  if (message) dialog.set_extra_widget(new Gtk.Label({ label: message, wrap: true }));
  if (defaultPath) dialog.set_current_folder(defaultPath);
  const accepted = (await ask(dialog, parent)) === Gtk.ResponseType.ACCEPT;
  const path = accepted ? dialog.get_filename() : null;
  dialog.destroy();
  return path;
}

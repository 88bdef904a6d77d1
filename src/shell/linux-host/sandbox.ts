import Gio from 'gi://Gio?version=2.0';

const files = ['--ro-bind', '/', '/', '--dev', '/dev', '--proc', '/proc'];
const namespaces = ['--unshare-pid', '--unshare-uts', '--unshare-net', '--die-with-parent'];

// Started as soon as this file is loaded, since it takes as long as the rest of the start.
const trial = Gio.Subprocess.new(['bwrap', ...files, ...namespaces, 'true'], Gio.SubprocessFlags.STDERR_SILENCE);

/**
 * Whether pages and the processes of plugins can run in a sandbox. Some containers forbid it, and there WebKit would
 * end this program if it were told to use one.
 */
export function canUseSandbox(): boolean {
  trial.wait(null);
  return trial.get_successful();
}

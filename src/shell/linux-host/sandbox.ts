import Gio from 'gi://Gio?version=2.0';

const room = ['--ro-bind', '/', '/', '--dev', '/dev', '--proc', '/proc'];
const walls = ['--unshare-pid', '--unshare-uts', '--unshare-net', '--die-with-parent'];

// Begins with the program: it takes as long as the rest of the start.
const trial = Gio.Subprocess.new(['bwrap', ...room, ...walls, 'true'], Gio.SubprocessFlags.STDERR_SILENCE);

/**
 * Whether pages and the processes of plugins can be locked in. Some containers forbid it, and WebKit would end this
 * program there.
 */
export function canLockIn(): boolean {
  trial.wait(null);
  return trial.get_successful();
}

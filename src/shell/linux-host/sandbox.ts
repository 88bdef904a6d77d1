import Gio from 'gi://Gio?version=2.0';

const room = ['--ro-bind', '/', '/', '--dev', '/dev', '--proc', '/proc'];
const walls = ['--unshare-pid', '--unshare-uts', '--unshare-net', '--die-with-parent'];

// Begins with the program: it takes as long as the rest of the start.
const trial = Gio.Subprocess.new(['bwrap', ...room, ...walls, 'true'], Gio.SubprocessFlags.STDERR_SILENCE);

/** Whether pages can be locked in. WebKit would end this program where the system forbids it, as some containers do. */
export function canLockIn(): boolean {
  trial.wait(null);
  return trial.get_successful();
}

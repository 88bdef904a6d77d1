import type { Wall } from '../serviceProcesses.ts';
import { systemTimeZone } from './timeZone.ts';

const readable = (path: string) => ['--ro-bind', path, path];

/** Every process gets these signals when the session ends. They would kill bwrap, and a program with work to finish. */
const ignoreSignals = `trap '' HUP INT TERM; exec bwrap "$@"`;

/** The program gets no network, sees no other process, and can only read these files and the system's own programs. */
export const bubblewrap: Wall = (program, files) => [
  ...['sh', '-c', ignoreSignals, 'bwrap'],
  ...['--unshare-all', '--die-with-parent', '--new-session', '--cap-drop', 'ALL'],
  ...[...readable('/usr'), '--ro-bind-try', '/lib', '/lib', '--ro-bind-try', '/lib64', '/lib64'],
  ...['--proc', '/proc', '--dev', '/dev'],
  ...files.flatMap(readable),
  ...['--remount-ro', '/proc', '--remount-ro', '/dev', '--remount-ro', '/'],
  // /etc/localtime cannot be read in there.
  ...['--setenv', 'TZ', systemTimeZone()],
  ...['--', ...program],
];

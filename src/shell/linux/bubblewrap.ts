import type { Wall } from '../serviceProcesses.ts';
import { systemTimeZone } from './timeZone.ts';

const readable = (path: string) => ['--ro-bind', path, path];

/** The end of a session reaches every process. bwrap would die of it, and take a program along that still has things to do. */
const deaf = `trap '' HUP INT TERM; exec bwrap "$@"`;

/** No network, no other process, and nothing of the disk but the system's own programs and these files, all read only. */
export const bubblewrap: Wall = (program, files) => [
  ...['sh', '-c', deaf, 'bwrap'],
  ...['--unshare-all', '--die-with-parent', '--new-session', '--cap-drop', 'ALL'],
  ...[...readable('/usr'), '--ro-bind-try', '/lib', '/lib', '--ro-bind-try', '/lib64', '/lib64'],
  ...['--proc', '/proc', '--dev', '/dev'],
  ...files.flatMap(readable),
  ...['--remount-ro', '/proc', '--remount-ro', '/dev', '--remount-ro', '/'],
  // In there nothing else says what time it is here.
  ...['--setenv', 'TZ', systemTimeZone()],
  ...['--', ...program],
];

import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';

const own = String(new Gio.Credentials().get_unix_pid());

function read(path: string): string {
  try {
    return new TextDecoder().decode(GLib.file_get_contents(path)[1]);
  } catch {
    // The process has ended in the meantime.
    return '';
  }
}

/** In the order of their start. */
const childrenOf = (pid: string): string[] => read(`/proc/${pid}/task/${pid}/children`).split(' ').filter(Boolean);

/** With all descendants: the processes of a proxy and its sandbox do not end with the first of them. */
const familyOf = (pid: string): string[] => [pid, ...childrenOf(pid).flatMap(familyOf)];

/** The proxies of each web process, as process ids. */
const proxiesOf = new Map<string, string[]>();

/**
 * WebKit starts a D-Bus proxy right before each web process, and never ends it. This finds out which proxies belong to
 * which web process, and kills those whose web process is gone.
 */
export function tidyProxies(): void {
  const children = childrenOf(own);
  const taken = new Set([...proxiesOf.values()].flat());
  let proxies: string[] = [];
  for (const child of children) {
    const command = read(`/proc/${child}/cmdline`);
    if (command.includes('xdg-dbus-proxy') && !taken.has(child)) proxies.push(child);
    if (!command.includes('WebKitWebProcess') || proxiesOf.has(child)) continue;
    proxiesOf.set(child, proxies);
    proxies = [];
  }
  for (const [page, left] of proxiesOf) {
    if (children.includes(page)) continue;
    proxiesOf.delete(page);
    if (left.length) Gio.Subprocess.new(['kill', ...left.flatMap(familyOf)], Gio.SubprocessFlags.STDERR_SILENCE);
  }
}

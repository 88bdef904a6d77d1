import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';

const own = String(new Gio.Credentials().get_unix_pid());

function read(path: string): string {
  try {
    return new TextDecoder().decode(GLib.file_get_contents(path)[1]);
  } catch {
    // Ended in the meantime.
    return '';
  }
}

/** In the order of their start. */
const childrenOf = (pid: string): string[] => read(`/proc/${pid}/task/${pid}/children`).split(' ').filter(Boolean);

/** A proxy runs in a sandbox of its own, which outlives the process that has made it. */
const familyOf = (pid: string): string[] => [pid, ...childrenOf(pid).flatMap(familyOf)];

/** What each process for pages has of its own, by their numbers. */
const proxiesOf = new Map<string, string[]>();

/**
 * Right before each process for pages WebKit starts a proxy, through which that reaches the session's bus, and leaves
 * it behind in the end. This finds out whose is whose, and ends those that nobody needs any more.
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

import { readFileSync, readlinkSync } from 'node:fs';

/** The zone that the machine is set to now. `Intl` alone knows only the one from the start of this process. */
export function systemTimeZone(): string {
  const candidates = [
    () => process.env.TZ?.replace(/^:/, ''),
    () => readlinkSync('/etc/localtime').split('/zoneinfo/')[1],
    () => readFileSync('/etc/timezone', 'utf8').trim(),
  ];
  for (const candidate of candidates) {
    try {
      const zone = candidate();
      if (zone) return new Intl.DateTimeFormat('en', { timeZone: zone }).resolvedOptions().timeZone;
    } catch {
      // No such file, or no zone of this name: try the next.
    }
  }
  return new Intl.DateTimeFormat().resolvedOptions().timeZone;
}

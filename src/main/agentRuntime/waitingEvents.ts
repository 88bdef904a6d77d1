import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';

export const agentOutboxFileName = /^[\w.:-]+\.json$/;

const waitingLimit = 1000;
/** Below the limit, so that the files are not sorted again at each further event. */
const keptOfFull = 900;

/** Deletes the oldest events when too many wait, since the pet may be off for weeks. */
export function limitWaitingEvents(outbox: string): void {
  const names = readdirSync(outbox).filter((name) => agentOutboxFileName.test(name));
  if (names.length <= waitingLimit) return;
  const files = names.map((name) => {
    const path = join(outbox, name);
    return { path, writtenAt: statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0 };
  });
  files.sort((a, b) => a.writtenAt - b.writtenAt);
  for (const { path } of files.slice(0, -keptOfFull)) rmSync(path, { force: true });
}

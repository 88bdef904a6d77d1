import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';

export const agentOutboxFileName = /^[\w.:-]+\.json$/;

const waitingLimit = 1000;
/** Fewer than the limit, so that only now and then an event costs a look at all the others. */
const keptOfFull = 900;

/** The pet may be away for weeks. The oldest events go, since the newest say how things stand. */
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

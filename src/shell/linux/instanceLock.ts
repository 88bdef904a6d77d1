import { createHash } from 'node:crypto';
import { connect, createServer } from 'node:net';

/**
 * True for the first who asks for this folder; `called` then runs at each later
 * attempt. The lock is a socket without a file, which the system takes back when
 * its owner ends, however it ends.
 */
export function takeInstanceLock(userData: string, called: () => void): boolean {
  const folder = createHash('sha256').update(userData).digest('hex').slice(0, 32);
  const address = `\0vantrel-pal-${process.getuid?.()}-${folder}`;
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).destroy();
    called();
  });
  server.on('error', () => connect(address).on('error', () => {}));
  server.listen(address).unref();
  return server.listening;
}

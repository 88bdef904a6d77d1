import { createHash } from 'node:crypto';
import { connect, createServer } from 'node:net';

export interface InstanceLock {
  isOurs: boolean;
  /** Settles when the owner knows that it was called. Until then this process must live. */
  called: Promise<void>;
}

/**
 * Belongs to the first who asks for this folder; `onCall` then runs at each later
 * attempt. The lock is a socket without a file, which the system takes back when
 * its owner ends, however it ends.
 */
export function takeInstanceLock(userData: string, onCall: () => void): InstanceLock {
  const folder = createHash('sha256').update(userData).digest('hex').slice(0, 32);
  const address = `\0vantrel-pal-${process.getuid?.()}-${folder}`;
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).destroy();
    onCall();
  });
  const { promise: called, resolve } = Promise.withResolvers<void>();
  server.on('error', () => connect(address, resolve).on('error', () => resolve()));
  server.listen(address).unref();
  if (server.listening) resolve();
  return { isOurs: server.listening, called };
}

import { createHash } from 'node:crypto';
import { connect, createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

export interface InstanceLock {
  isOurs: boolean;
  /** Settles when the owner has let go of its visitor: with true when it has ended. Until then this process must live. */
  isFree: Promise<boolean>;
}

/**
 * Belongs to the first who asks for this folder; `onCall` then runs at each later
 * attempt and answers whether the owner stays. If not, the visitor waits for its
 * end. The lock is a socket without a file, which the system takes back when its
 * owner ends, however it ends.
 */
export function takeInstanceLock(userData: string, onCall: () => boolean): InstanceLock {
  const folder = createHash('sha256').update(userData).digest('hex').slice(0, 32);
  const address = `\0vantrel-pal-${process.getuid?.()}-${folder}`;
  const server = createServer((visitor) => {
    visitor.on('error', () => {});
    if (onCall()) visitor.destroy();
  });
  const take = () => server.listen(address).unref().listening;
  const waitForOwner = async (): Promise<boolean> => {
    const { promise: letGo, resolve } = Promise.withResolvers<void>();
    connect(address)
      .on('error', () => {})
      .on('close', () => resolve())
      .resume();
    await letGo;
    // Of a process that ends, the system may close the connection before the lock.
    await sleep(100);
    return take();
  };
  server.on('error', () => {});
  const isOurs = take();
  return { isOurs, isFree: isOurs ? Promise.resolve(false) : waitForOwner() };
}

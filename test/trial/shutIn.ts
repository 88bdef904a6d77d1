/** A child that was shut in tells what it can still reach. Its argument is a file that it must not read. */

import { readFileSync } from 'node:fs';

const canRead = (path: string): boolean => {
  try {
    readFileSync(path);
    return true;
  } catch {
    return false;
  }
};

const [, ownScript = '', forbidden = ''] = process.argv;
process.send?.([canRead(ownScript), canRead(forbidden)], () => process.disconnect());

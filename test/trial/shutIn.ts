/** A child that was shut in tells what it can still reach. Its argument is a file that it must not read. */

import { readFileSync, writeSync } from 'node:fs';

const canRead = (path: string): boolean => {
  try {
    readFileSync(path);
    return true;
  } catch {
    return false;
  }
};

const [, ownScript = '', forbidden = ''] = process.argv;
writeSync(3, `${JSON.stringify([canRead(ownScript), canRead(forbidden)])}\n`);

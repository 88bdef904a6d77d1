/** Runs with Node's permissions, and reports whether it can read its own script and a forbidden file (its argument). */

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

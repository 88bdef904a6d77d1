import { readdirSync, readFileSync } from 'node:fs';
import type { Pet } from './pet.ts';

/** Ids of the processes on this screen whose names match. */
export const programsOf = ({ screen }: Pick<Pet, 'screen'>, name: RegExp): string[] =>
  readdirSync('/proc').filter((entry) => {
    try {
      const isOurs = readFileSync(`/proc/${entry}/environ`, 'utf8').includes(`XDG_RUNTIME_DIR=${screen.runtime}`);
      return isOurs && name.test(readFileSync(`/proc/${entry}/comm`, 'utf8'));
    } catch {
      return false;
    }
  });

import { copyFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { startVirtualScreen, type VirtualScreen } from '../scripts/virtualScreen.mjs';
import { Pet } from '../test/harness/pet.ts';
import { until } from '../test/harness/until.ts';
import { ageOf, familyOf } from './processes.ts';

const beforeMain = { NODE_OPTIONS: `--import=${pathToFileURL(join(import.meta.dirname, 'recordMain.js'))}` };

/** What is measured: the pet, or the bare page, each on a screen of its own. */
export interface Subject {
  pet: Pet;
  screen: VirtualScreen;
  /** Ids of the processes that are measured. */
  processes(): number[];
  /** Starts it, and returns the milliseconds from its first process to its first picture on the screen. */
  start(): Promise<number>;
}

/** Waits until the screen no longer changes, and returns its picture. */
function restingScreen(screen: VirtualScreen): Promise<Buffer> {
  let before: Buffer | undefined;
  const rests = async () => {
    const now = await screen.frame();
    const answer = before?.equals(now) && now;
    before = now;
    return answer;
  };
  return until('the screen to rest', rests, { pause: 300 });
}

function subject(pet: Pet, processes: () => number[], settle = async () => {}): Subject {
  const { screen } = pet;
  return {
    pet,
    screen,
    processes,
    async start() {
      const empty = await restingScreen(screen);
      const hasPicture = async () => !(await screen.frame()).equals(empty) && ageOf(processes()[0]!);
      const [milliseconds] = await Promise.all([
        until('a picture on the screen', hasPicture, { pause: 2, patience: 60_000 }),
        pet.start(),
      ]);
      await settle();
      return milliseconds;
    },
  };
}

export async function choosePet(environment: Record<string, string> = {}): Promise<Subject> {
  const pet = new Pet(await startVirtualScreen(), { ...beforeMain, ...environment });
  return subject(
    pet,
    () => familyOf(pet.pid),
    () => pet.hush(),
  );
}

/** A bare page with the present picture of the pet's window. */
export async function chooseBarePage(model: Pet): Promise<Subject> {
  const screen = await startVirtualScreen();
  const pages = join(screen.folder, 'pages');
  await mkdir(pages);
  await copyFile(join(import.meta.dirname, 'barePage.html'), join(pages, 'barePage.html'));
  const window = await model.window('pet');
  await window.savePicture(join(pages, 'picture.png'));
  const environment = { ...beforeMain, BENCH_PAGES: pages, BENCH_WINDOW: JSON.stringify(await window.bounds()) };
  const page = new Pet(screen, environment, 'bench/barePage.ts');
  return subject(page, () => familyOf(page.pid).slice(1));
}

export const hasPet = async ({ pet }: Subject): Promise<boolean> =>
  (await pet.window('pet')).evaluate(`document.querySelector('.pet-root') !== null`);

/** Moves the pointer away, which would keep the pet awake. */
export const leaveAlone = ({ pet }: Subject): Promise<void> => pet.hand.move({ x: 1, y: 1 });

import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { type ScreenOptions, startVirtualScreen, VirtualScreen } from '../../scripts/virtualScreen.mjs';
import { Pet } from './application.ts';

export { Pet };

export interface PetOptions {
  /** What a screen of its own shall be like, or one that is there already. */
  screen?: ScreenOptions | VirtualScreen;
  /** The scale of the display, 1.5 for 150 %. A screen of its own has so many more pixels. */
  density?: number;
  /** Stand in the user-data folder before the start; objects as JSON. */
  userData?: Record<string, string | object>;
  /** Stand in the home folder before the start. */
  home?: Record<string, string | object>;
  environment?: Record<string, string>;
  /** Another build of the application. */
  program?: string;
  /** The pet is still saying what it says at its start. */
  speaks?: boolean;
}

/** Starts the application on a screen of its own. Both end with the test, however it ends. */
export async function startPet(options: PetOptions = {}): Promise<Pet> {
  const { density = 1 } = options;
  const screen = options.screen instanceof VirtualScreen ? options.screen : await startScreen(density, options.screen);
  const pet = new Pet(screen, { ...scaleOf(density), ...options.environment }, options.program, density);
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') await pet.leaveTraces(task.name);
    await pet.end();
    await screen.close();
  });
  await lay(screen.userData, options.userData);
  await lay(screen.home, options.home);
  await pet.start();
  if (!options.speaks) await pet.hush();
  return pet;
}

const startScreen = (density: number, { width = 1280, height = 800, ...options }: ScreenOptions = {}) =>
  startVirtualScreen({ ...options, width: width * density, height: height * density });

/** GTK does whole steps by itself, and hears of the rest as the size of text. */
const scaleOf = (density: number): Record<string, string> => {
  const steps = Math.floor(density);
  // A desktop that is there already tells its own.
  if (density === 1) return {};
  return { GDK_SCALE: String(steps), GDK_DPI_SCALE: String(density / steps) };
};

async function lay(folder: string, files: Record<string, string | object> = {}): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
}

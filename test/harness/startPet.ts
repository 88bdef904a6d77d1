import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { type ScreenOptions, startVirtualScreen, VirtualScreen } from '../../scripts/virtualScreen.mjs';
import { startFakeProvider } from '../fakes/provider.ts';
import { Pet } from './pet.ts';

export { Pet };

export interface PetOptions {
  /** Options for a new screen, or an existing one. */
  screen?: ScreenOptions | VirtualScreen;
  /** Scale of the display, 1.5 for 150 %. A new screen gets as many more pixels. */
  density?: number;
  /** Files to create in the user-data folder; objects are written as JSON. */
  userData?: Record<string, string | object>;
  /** Files to create in the home folder. */
  home?: Record<string, string | object>;
  environment?: Record<string, string>;
  /** Path of another build, relative to the project. */
  program?: string;
  /** Returns while the pet still says what it says at its start. By default all of that is closed. */
  speaks?: boolean;
}

/** Starts the application on a screen of its own. Both end with the test, also when it fails. */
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

/** Starts the application with a fake model provider, so that the pet can chat. */
export async function startChattyPet(options: PetOptions = {}) {
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  const environment = { ...options.environment, VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url };
  const pet = await startPet({ ...options, environment });
  return { pet, page: await pet.window('pet'), provider };
}

const startScreen = (density: number, { width = 1280, height = 800, ...options }: ScreenOptions = {}) =>
  startVirtualScreen({ ...options, width: width * density, height: height * density });

/** GTK scales by whole steps only; the rest comes to it as the size of text. */
const scaleOf = (density: number): Record<string, string> => {
  const steps = Math.floor(density);
  // An existing desktop announces its own scale, which must not be overridden.
  if (density === 1) return {};
  return { GDK_SCALE: String(steps), GDK_DPI_SCALE: String(density / steps) };
};

async function lay(folder: string, files: Record<string, string | object> = {}): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
}

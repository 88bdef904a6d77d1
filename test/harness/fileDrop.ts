import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { onTestFinished } from 'vitest';
import type { AppWindow } from './appWindow.ts';
import type { Pet } from './pet.ts';
import { until } from './until.ts';

/** Drags the pet's window through the calls of its page, and returns where it has come to rest. */
export async function drag(window: AppWindow, [x, y]: [number, number]) {
  const state = await window.evaluate(`(async () => {
    await api.beginPetWindowDrag();
    api.moveWindow(${x}, ${y});
    return api.endPetWindowDrag();
  })()`);
  const { x: left, y: top } = await window.bounds();
  return { state, place: [left, top] };
}

/** Starts a program from which files can be dragged. The returned function waits for the result of the next drag. */
async function showFiles({ screen, hand }: Pet, x: number, y: number, paths: string[]) {
  const program = join(import.meta.dirname, '../fakes/fileManager.js');
  const child = spawn(
    'setpriv',
    ['--pdeathsig', 'KILL', 'gjs', program, `${x * hand.density}`, `${y * hand.density}`, ...paths],
    {
      env: screen.environment,
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  onTestFinished(() => void child.kill());
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]();
  await lines.next();
  return async () => (await lines.next()).value;
}

/** Shows files in a window beside the pet. The returned function drags them onto the pet and returns the result. */
export async function offerFiles(pet: Pet, paths: string[]): Promise<() => Promise<string | undefined>> {
  const window = await pet.window('pet');
  await drag(window, [400, 300]);
  await window.evaluate(`(() => {
    api.setIgnoreMouse(true);
    api.setPetDropTargetBounds({ x: 107, y: 35, width: 106, height: 106 });
  })()`);
  await pet.window('pet-drop');
  const nextDrag = await showFiles(pet, 40, 40, paths);
  return async () => {
    await pet.hand.move({ x: 70, y: 70 });
    await pet.hand.press();
    const holdsOut = `document.body.textContent.includes('Release to file this')`;
    const come = async (milliseconds: number) => {
      await pet.hand.move({ x: 560, y: 388 }, milliseconds);
      await until('the pet to hold out for them', () => window.evaluate(holdsOut));
    };
    // Drags them away again, and back at once.
    await come(300);
    await pet.hand.move({ x: 70, y: 700 });
    await until('the pet to see them go', () => window.evaluate(`!${holdsOut}`));
    await come(60);
    await pet.hand.release();
    return nextDrag();
  };
}

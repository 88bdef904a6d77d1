/*
 * Measures the load of the pet while a pointer strokes it. The point to stroke is looked up after
 * the start, when the window exists.
 */
import { reachFor } from '../../test/harness/livingPet.ts';
import type { FeatureFigure } from '../figure.ts';
import { loadDuring } from '../processes.ts';
import { choosePet } from '../subject.ts';

/** Load of the pet while the pointer moves on it, in percent of one core. */
export const pointerOnPet: FeatureFigure = {
  name: 'Pointer on the pet',
  unit: '%',
  goal: { value: 12 },
  async measure() {
    const { pet, screen, start, processes } = await choosePet();
    try {
      await start();
      const { x, y } = await reachFor(pet, await pet.window('pet'));
      // The strokes go 35 pixels to the left and right in turn, at five heights: the first ends at
      // x - 35, y, the second at x + 35, y + 1.
      const strokes = Array.from({ length: 20 }, (_, stroke) => ({
        x: x + (stroke % 2 ? 35 : -35),
        y: y + (stroke % 5),
      }));
      return await loadDuring(processes(), () => pet.hand.follow(strokes, 500));
    } finally {
      await pet.end();
      await screen.close();
    }
  },
};

import type { Figure } from '../figure.ts';

const calls = 3000;

/** Time of a call from a page to the main process that needs no work. */
export const roundTrip: Figure = {
  name: 'Question of a page',
  unit: 'ms',
  goal: { value: 1 },
  async measure({ pet }) {
    const page = await pet.window('pet');
    return page.evaluate<number>(`(async () => {
      const start = performance.now();
      for (let call = 0; call < ${calls}; call++) await api.getWindowPosition();
      return (performance.now() - start) / ${calls};
    })()`);
  },
};

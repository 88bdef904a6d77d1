import { expect, test } from 'vitest';
import { idForKey } from './idForKey.ts';

test('the arrow keys walk round a list', () => {
  const steps: [key: string, from: string | null, to: string | undefined][] = [
    ['ArrowDown', 'tea', 'rain'],
    ['ArrowDown', 'boat', 'tea'],
    ['ArrowUp', 'boat', 'rain'],
    ['ArrowUp', 'tea', 'boat'],
    ['ArrowDown', null, 'tea'],
    ['Home', 'rain', 'tea'],
    ['End', 'rain', 'boat'],
    ['ArrowRight', 'rain', undefined],
  ];
  const ids = ['tea', 'rain', 'boat'];
  expect(steps.map(([key, current]) => [key, current, idForKey(key, { current, ids })])).toEqual(steps);
  const sideways = ['ArrowRight', 'ArrowLeft', 'ArrowDown'].map((key) =>
    idForKey(key, { current: 'rain', ids, orientation: 'horizontal' }),
  );
  expect(sideways).toEqual(['boat', 'tea', undefined]);
});

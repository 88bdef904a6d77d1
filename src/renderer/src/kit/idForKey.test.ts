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
  expect(steps.map(([key, from]) => [key, from, idForKey(key, from, ['tea', 'rain', 'boat'])])).toEqual(steps);
});

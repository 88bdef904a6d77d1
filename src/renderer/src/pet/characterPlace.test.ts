import { expect, test } from 'vitest';
import { characterPlace } from './characterPlace.ts';

const base = { characterId: 'mossbell', layout: 'compact', reveal: 'peeking', isHeld: false } as const;

test('the pet leans out of its edge, further for a pointer and furthest for words', () => {
  const places: [object, object][] = [
    [{ edge: 'free' }, { left: 82.5, top: 10, transform: 'none' }],
    [
      { edge: 'free', layout: 'expanded-above' },
      { left: 82.5, top: 229 },
    ],
    [{ edge: 'top' }, { left: 82.5, top: -82, transform: 'rotate(180deg)' }],
    [{ edge: 'top', isHeld: true }, { transform: 'none' }],
    [
      { edge: 'right', characterId: 'brindel' },
      { right: -88, top: 10, transform: 'scaleX(-1)' },
    ],
    [{ edge: 'right', reveal: 'noticing' }, { right: -65 }],
    [
      { edge: 'bottom', reveal: 'revealed' },
      { left: 82.5, bottom: -26 },
    ],
    [{ edge: 'bottom', layout: 'expanded-above', reveal: 'peeking' }, { bottom: -26 }],
  ];
  for (const [input, place] of places) {
    expect(characterPlace({ ...base, ...input } as never), JSON.stringify(input)).toMatchObject(place);
  }
});

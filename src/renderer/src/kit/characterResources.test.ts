/*
 * Pins down which address each kind of picture path gets and how the drop area is cut out of a
 * character's box.
 */
import { expect, test } from 'vitest';
import { dropTargetInnerRect, resolveBundledAssetUrl } from './characterResources.ts';

test('each picture is found beside the page or in its plugin', () => {
  // The last two paths narrowly miss the plugin pattern, one by its ending and one by an extra
  // folder, and so stay beside the page.
  const urls: [path: string, url: string][] = [
    ['assets/pet-shake/wave.png', 'vantrel-plugin-asset://builtin.interaction-packs/assets/pet-shake/wave.png'],
    [
      'assets/characters/brindel/football/kick.png',
      'vantrel-plugin-asset://builtin.rest-screen/assets/characters/brindel/football/kick.png',
    ],
    ['assets/pet-shake/wave.gif', './assets/pet-shake/wave.gif'],
    ['assets/pet-shake/deeper/wave.png', './assets/pet-shake/deeper/wave.png'],
  ];
  for (const [path, url] of urls) expect(resolveBundledAssetUrl(path)).toBe(url);
  expect(resolveBundledAssetUrl('assets/a.png', 'root-relative')).toBe('/assets/a.png');
  for (const path of ['assets/../a.png', 'assets/A.png']) expect(() => resolveBundledAssetUrl(path)).toThrow();
});

test('files are dropped on the middle of the character', () => {
  // 16 percent of 100 is 16, below the limit of 24.
  expect(dropTargetInnerRect({ left: 0, top: 0, width: 100, height: 100 })).toEqual({
    x: 16,
    y: 16,
    width: 68,
    height: 68,
  });
  // 16 percent of 155 is 24.8, so the limit of 24 applies: 82.5 + 24 rounds to 107, and 155 - 48
  // is 107.
  expect(dropTargetInnerRect({ left: 82.5, top: 10, width: 155, height: 155 })).toEqual({
    x: 107,
    y: 34,
    width: 107,
    height: 107,
  });
});

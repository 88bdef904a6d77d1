/*
 * Checks that selecting pets in the TOML configuration of Codex touches nothing else. Fixed
 * examples cover the exact text, the way back to an earlier choice and files that are refused. The
 * last test assembles files from random lines and tests rules that hold for each file that is
 * accepted: the pets can be read back, the earlier choice can be restored, and the other lines
 * stay.
 */
import fc from 'fast-check';
import { parse } from 'smol-toml';
import { expect, test } from 'vitest';
import { selectionsIn, withSelections } from './selections.ts';

const both = (value: string | null) => ({ app: value, cli: value });
const mossbell = both('custom:mossbell');

test('the two lines are put where they belong, and everything else stays as its user wrote it', () => {
  const app = 'selected-avatar-id = "custom:mossbell"';
  const pet = 'pet = "custom:mossbell"';
  // The second case keeps CRLF and the comments, and ends the last line before adding one. In the
  // third, `["a"]` looks like a section header, so a line added at the end of `[tui]` would land
  // inside the list and break it. The second attempt puts it directly below the header. The `pet`
  // in `[tui.keys]` belongs to another section and stays.
  const cases: [before: string, after: string][] = [
    ['', `[desktop]\n${app}\n\n[tui]\n${pet}\n`],
    [
      `model = "m" # mine\r\n[tui] # the terminal\r\npet = 'custom:a\\b' # dear\r\n\r\n[desktop]\r\nx = 1`,
      `model = "m" # mine\r\n[tui] # the terminal\r\n${pet} # dear\r\n\r\n[desktop]\r\nx = 1\r\n${app}\r\n`,
    ],
    [
      `[tui]\nlines = [\n  ["a"],\n  ["b"],\n]\n[tui.keys]\npet = 1\n`,
      `[tui]\n${pet}\nlines = [\n  ["a"],\n  ["b"],\n]\n[tui.keys]\npet = 1\n\n[desktop]\n${app}\n`,
    ],
  ];
  for (const [before, after] of cases) expect(withSelections(before, mossbell)).toBe(after);
});

test('an earlier choice is read as Codex reads it, and comes back as the same', () => {
  // The single-quoted TOML string holds one backslash. It is written back in double quotes with an
  // escape, so the values are compared and not the text.
  const before = { app: null, cli: 'custom:a\\b' };
  const text = "[tui]\npet = 'custom:a\\b'\n";
  expect(selectionsIn(text)).toEqual(before);
  expect(selectionsIn(withSelections(withSelections(text, mossbell), before))).toEqual(before);
});

test('what would break the file is refused', () => {
  // The first three define `tui` in a form that a `[tui]` header cannot be added to. The last two
  // are invalid TOML from the start.
  const refused = [
    'tui = { theme = "dark" }',
    'tui.theme = "dark"',
    '[[tui]]\na = 1',
    'text = """\n[tui]\n"""\n[tui',
    'a =',
  ];
  for (const text of refused) expect(() => withSelections(text, mossbell), text).toThrow();
});

/**
 * Chosen to mislead a search by lines: headers inside a text or a list, quoted keys, and keys of
 * the same name in other places. The long integer is above 2^53, so it would lose digits as a
 * normal number.
 */
const someLines = [
  '',
  '# a comment [tui]',
  'key = 12345678901234567',
  '"a b".c = 1979-05-27T07:32:00Z',
  "pet = 'custom:other'",
  '"selected-avatar-id" = "x\\"y"',
  'many = [',
  '  [1, 2],',
  ']',
  'text = """',
  '[desktop]',
  'end"""',
  '[tui]',
  '[ tui ] # mine',
  '["desktop"]',
  '[tui.keys]',
  '[[servers]]',
  'tui.pet = "z"',
  'inline = { pet = "x" }',
];

test('any file says the same afterwards but for the pets, line by line, or is not touched', () => {
  let changed = 0;
  const file = fc.record({
    lines: fc.array(fc.constantFrom(...someLines), { maxLength: 12 }),
    newline: fc.constantFrom('\n', '\r\n'),
    mark: fc.constantFrom('', '\uFEFF'),
  });
  fc.assert(
    fc.property(file, ({ lines, newline, mark }) => {
      const text = mark + lines.map((line) => line + newline).join('');
      let next: string;
      try {
        next = withSelections(text, mossbell);
      } catch {
        // A refusal is a permitted result, so this run counts as passed.
        return;
      }
      changed += 1;
      expect(selectionsIn(next)).toEqual(mossbell);
      const back = withSelections(next, selectionsIn(text));
      expect(selectionsIn(back)).toEqual(selectionsIn(text));
      const others = (content: string) =>
        content.split(/\r?\n/).filter((line) => line.trim() && !/avatar-id|pet\b/.test(line));
      const added = /^\[(tui|desktop)\]$/;
      // A section that was added stays behind, empty, when its pet is removed again. New sections
      // go to the end, so earlier lines keep their index, and only an added header may differ from
      // the line at its index.
      const kept = others(back).filter((line, index) => line === others(text)[index] || !added.test(line));
      expect(kept).toEqual(others(text));
      expect(() => parse(back.replace(mark, ''), { integersAsBigInt: true })).not.toThrow();
    }),
    { numRuns: 3000 },
  );
  // Many random files are refused. This makes sure that enough were changed for the checks above
  // to mean something.
  expect(changed).toBeGreaterThan(100);
});

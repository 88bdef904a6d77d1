const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter() : undefined;
let last = { text: '', count: 0 };

/** The length of a text in characters as a reader counts them: an emoji is one. */
export function graphemesIn(text: string): number {
  if (text !== last.text) last = { text, count: [...(segmenter?.segment(text) ?? text)].length };
  return last.count;
}

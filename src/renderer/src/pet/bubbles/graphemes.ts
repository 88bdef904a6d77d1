const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter() : undefined;
let last = { text: '', count: 0 };

/** How long a text is for whoever reads it. */
export function graphemesIn(text: string): number {
  if (text !== last.text) last = { text, count: [...(segmenter?.segment(text) ?? text)].length };
  return last.count;
}

import type { Rectangle } from '../../src/shell/desktop.ts';

declare global {
  interface Window {
    /** What the next click is for. */
    meant?: Element;
  }
}

type Wanted = string | { css: string } | { pattern: string; flags: string };

/**
 * Runs inside of a page, so it stands alone: where something is that a user can see and reach, or null.
 * For a click it must not be greyed out, either.
 */
export function findInPage(wanted: Wanted, isForClick: boolean): Rectangle | null {
  const plain = (text: string) => text.replace(/\s+/g, ' ').trim();
  const pattern = typeof wanted === 'object' && 'pattern' in wanted ? new RegExp(wanted.pattern, wanted.flags) : null;
  const fits = (text: string) => (pattern ? pattern.test(plain(text)) : plain(text) === wanted);
  /** Nobody looks for a text that is longer, and to read it over and over would keep the page busy. */
  const longest = 1000;
  const said: Element[] = [];
  /** Notes what is meant in there, and answers its text unless that is too long. */
  const read = (element: Element): string | null => {
    let text: string | null = '';
    for (const child of element.childNodes) {
      const part = child instanceof Element ? read(child) : child instanceof Text ? child.data : '';
      text = text === null || part === null || text.length + part.length > longest ? null : text + part;
    }
    const { title, placeholder } = element as HTMLInputElement;
    const texts = [text, element.getAttribute('aria-label'), title, placeholder];
    if (texts.some((each) => each && fits(each))) said.push(element);
    return text;
  };
  if (typeof wanted !== 'object' || pattern) read(document.body);
  const alike = typeof wanted === 'object' && 'css' in wanted ? [...document.querySelectorAll(wanted.css)] : said;
  // Where words beside a button say the same as the button, nobody presses the words.
  const controls = alike.filter((element) => element.closest('button, a, label, input, textarea, select'));
  const meant = isForClick && controls.length ? controls : alike;
  for (const element of meant) {
    // Of several around the same text the innermost counts.
    if (meant.some((other) => other !== element && element.contains(other))) continue;
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue;
    if (isForClick && element.closest(':disabled, [aria-disabled="true"]')) continue;
    element.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    const { x, y, width, height } = element.getBoundingClientRect();
    const top = document.elementFromPoint(x + width / 2, y + height / 2);
    // A control may lie over its label.
    const isReached = top && (element.contains(top) || (top.closest('label') ?? top).contains(element));
    if (!isReached) continue;
    if (isForClick) window.meant = element;
    return { x, y, width, height };
  }
  return null;
}

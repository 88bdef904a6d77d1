import type { Rectangle } from '../../src/shell/desktop.ts';

declare global {
  interface Window {
    /** Target of the next click; `pet.ts` checks that the click hits it. */
    meant?: Element;
  }
}

type Wanted = string | { css: string } | { pattern: string; flags: string };

/**
 * Returns where a user sees something in the page, or null. For a click it must be enabled, too.
 * Its source is sent to the page, so it can use nothing from outside.
 */
export function findInPage(wanted: Wanted, isForClick: boolean): Rectangle | null {
  const plain = (text: string) => text.replace(/\s+/g, ' ').trim();
  const pattern = typeof wanted === 'object' && 'pattern' in wanted ? new RegExp(wanted.pattern, wanted.flags) : null;
  const fits = (text: string) => (pattern ? pattern.test(plain(text)) : plain(text) === wanted);
  /** No test looks for longer texts, and comparing them over and over would keep the page busy. */
  const longest = 1000;
  const said: Element[] = [];
  /** Collects matching elements. Returns the text of this one, or null when it is too long. */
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
  // When plain text says the same as a button, the click is for the button.
  const controls = alike.filter((element) => element.closest('button, a, label, input, textarea, select'));
  const meant = isForClick && controls.length ? controls : alike;
  for (const element of meant) {
    // Of nested elements with the same text, the innermost counts.
    if (meant.some((other) => other !== element && element.contains(other))) continue;
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue;
    if (isForClick && element.closest(':disabled, [aria-disabled="true"]')) continue;
    element.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    const { x, y, width, height } = element.getBoundingClientRect();
    const top = document.elementFromPoint(x + width / 2, y + height / 2);
    // A control can cover its label.
    const isReached = top && (element.contains(top) || (top.closest('label') ?? top).contains(element));
    if (!isReached) continue;
    if (isForClick) window.meant = element;
    return { x, y, width, height };
  }
  return null;
}

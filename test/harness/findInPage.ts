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
  const plain = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();
  const pattern = typeof wanted === 'object' && 'pattern' in wanted ? new RegExp(wanted.pattern, wanted.flags) : null;
  const fits = (text: string | null | undefined) => (pattern ? pattern.test(plain(text)) : plain(text) === wanted);
  const isMeant = (element: Element) => {
    const { title, textContent, placeholder } = element as HTMLInputElement;
    return [textContent, element.getAttribute('aria-label'), title, placeholder].some((text) => text && fits(text));
  };
  const all = typeof wanted === 'object' && 'css' in wanted ? wanted.css : 'body *';
  const alike = [...document.querySelectorAll(all)].filter((element) => all !== 'body *' || isMeant(element));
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

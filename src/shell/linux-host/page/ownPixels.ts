/**
 * WebKit enlarges a page without a word to it, and goes on telling in the desktop's pixels where the pointer is on the
 * screen and how large that is. Each world of a page has it in the page's own pixels from here on.
 */

import { scaleVariables } from '../../../shared/pageMessages.ts';

const told = (variable: string): number =>
  Number(getComputedStyle(document.documentElement).getPropertyValue(variable)) || 1;
const zoom = () => told(scaleVariables.zoom);

function change<Owner extends object>(
  owner: Owner,
  names: (keyof Owner & string)[],
  convert: (value: number, its: Owner) => number,
): void {
  for (const name of names) {
    const read = Object.getOwnPropertyDescriptor(owner, name)?.get;
    if (!read) continue;
    Object.defineProperty(owner, name, {
      get(this: Owner) {
        return convert(read.call(this), this);
      },
      enumerable: true,
      configurable: true,
    });
  }
}

// An event that was made in the page says what it was told to say.
change(MouseEvent.prototype, ['screenX', 'screenY'], (place, event) => (event.isTrusted ? place / zoom() : place));
change(Screen.prototype, ['width', 'height', 'availWidth', 'availHeight'], (length) => Math.round(length / zoom()));
// Some versions of WebKit count their zoom in, and some do not.
change(window, ['devicePixelRatio'], () => told(scaleVariables.pixelRatio));

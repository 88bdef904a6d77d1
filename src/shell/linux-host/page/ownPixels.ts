/**
 * In a zoomed page WebKit gives the place of the pointer on the screen, and the size of the screen, in the pixels of the
 * desktop. This converts them to the pixels of the page. Each of the page's two worlds needs it.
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

// Events that scripts have made are in the right pixels already.
change(MouseEvent.prototype, ['screenX', 'screenY'], (place, event) => (event.isTrusted ? place / zoom() : place));
change(Screen.prototype, ['width', 'height', 'availWidth', 'availHeight'], (length) => Math.round(length / zoom()));
// Some versions of WebKit include the zoom, and some do not.
change(window, ['devicePixelRatio'], () => told(scaleVariables.pixelRatio));

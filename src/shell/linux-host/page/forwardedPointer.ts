/**
 * While its window lets clicks through, a page gets no pointer events from the
 * system. These are made here from where the pointer is, so that the page
 * notices no difference between the two states, and no change between them.
 */

import type { PointerPlace } from '../../../shared/pageMessages.ts';

const entering = ['pointerover', 'pointerenter', 'mouseover', 'mouseenter'];
const leaving = ['pointerout', 'pointerleave', 'mouseout', 'mouseleave'];

/** The element that is under the pointer, as far as the page has heard. */
let under: Element | null = null;
let forwarding = false;
/**
 * Set when the window takes the pointer again, until its first move. WebKit reports then that the pointer has entered,
 * which the page must not hear: it never saw it leave.
 */
let returning = false;

const pathOf = (element: Element | null): Element[] => {
  const path: Element[] = [];
  for (let each = element; each; each = each.parentElement) path.push(each);
  return path;
};

const nowhere: PointerPlace = { x: -1, y: -1, screenX: -1, screenY: -1, buttons: 0 };

const placeOf = ({ clientX, clientY, screenX, screenY, buttons }: MouseEvent): PointerPlace => ({
  x: clientX,
  y: clientY,
  screenX,
  screenY,
  buttons,
});

function dispatch(target: Element, name: string, place: PointerPlace, relatedTarget: Element | null = null): void {
  const details = {
    bubbles: !name.endsWith('enter') && !name.endsWith('leave'),
    cancelable: true,
    composed: true,
    clientX: place.x,
    clientY: place.y,
    screenX: place.screenX,
    screenY: place.screenY,
    buttons: place.buttons,
    relatedTarget,
  };
  const event = name.startsWith('pointer')
    ? new PointerEvent(name, { ...details, pointerId: 1, pointerType: 'mouse', isPrimary: true })
    : new MouseEvent(name, details);
  target.dispatchEvent(event);
}

function goTo(target: Element | null, place: PointerPlace): void {
  if (target === under) return;
  const from = under;
  under = target;
  const left = pathOf(from).filter((element) => !element.contains(target));
  const entered = pathOf(target).filter((element) => !element.contains(from));
  for (const kind of ['pointer', 'mouse']) {
    if (from) dispatch(from, `${kind}out`, place, target);
    for (const element of left) dispatch(element, `${kind}leave`, place, target);
    if (target) dispatch(target, `${kind}over`, place, from);
    for (const element of entered.toReversed()) dispatch(element, `${kind}enter`, place, from);
  }
}

let latest: PointerPlace | null = null;

/** Null: the pointer has left the window. */
export function pointerMoved(place: PointerPlace | null): void {
  latest = place;
  const target = place && (document.elementFromPoint(place.x, place.y) ?? document.documentElement);
  goTo(target, place ?? nowhere);
  if (!place || !target) return;
  dispatch(target, 'pointermove', place);
  dispatch(target, 'mousemove', place);
}

/** Something else may have come under a pointer that rests. */
export function pointAgain(): void {
  if (forwarding) pointerMoved(latest);
}

export function setForwarding(on: boolean): void {
  returning = forwarding && !on && under !== null;
  forwarding = on;
}

for (const name of [...entering, ...leaving]) {
  const listener = (event: Event): void => {
    if (!event.isTrusted) return;
    const target = event.target as Element;
    if (forwarding || returning) event.stopImmediatePropagation();
    if (returning && name === 'pointerover') goTo(target, placeOf(event as MouseEvent));
    if (forwarding || returning) return;
    if (name === 'mouseover') under = target;
    if (name === 'mouseout') under = null;
  };
  addEventListener(name, listener, true);
}

addEventListener('mousemove', (event) => (returning &&= !event.isTrusted), true);

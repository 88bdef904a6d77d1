/** The source of these functions is sent to a page, so they can use nothing from outside. */

/** The control that has the focus, or null as long as it is the last one or the focus cannot be seen on it. */
export function newFocus() {
  const control = document.activeElement as HTMLInputElement;
  if (control === document.body || control.matches('[data-seen]')) return null;
  const frame = control.type === 'radio' ? control.closest('label')! : control;
  const { top, bottom } = frame.getBoundingClientRect();
  if (getComputedStyle(frame).outlineStyle !== 'solid' || top < 0 || bottom > innerHeight) return null;
  document.querySelector('[data-seen]')?.removeAttribute('data-seen');
  control.setAttribute('data-seen', '');
  const label = control.getAttribute('aria-label') ?? control.labels?.[0]?.textContent;
  // Only the list of pages is vertical; tabs within a page are not.
  const isTab = control.closest('[role="tablist"]')?.ariaOrientation === 'vertical';
  return { name: (label || control.textContent || '').trim(), isTab };
}

/** All texts on the page, with those for screen readers and tooltips. */
export function textsNow() {
  const visible = [...document.querySelectorAll<HTMLInputElement>('body *')].filter((element) =>
    element.checkVisibility(),
  );
  return visible.flatMap(({ childNodes, ariaLabel, placeholder, title }) => [
    ...[...childNodes].map((node) => (node instanceof Text ? node.data : '')),
    ...[ariaLabel, placeholder, title].map((text) => text ?? ''),
  ]);
}

/** From now on, collects the names of controls that move up or down while they are in sight. */
export function watchControls() {
  const places = new Map<Element, number>();
  const moved = new Set<string>();
  const look = () => {
    for (const control of document.querySelectorAll<HTMLElement>('button, input, select, summary')) {
      const before = places.get(control);
      places.delete(control);
      if (!control.checkVisibility({ visibilityProperty: true })) continue;
      const place = control.getBoundingClientRect().top + (control.closest('main')?.scrollTop ?? 0);
      places.set(control, place);
      if (before !== undefined && Math.abs(place - before) > 1) moved.add(control.ariaLabel ?? control.textContent);
    }
    requestAnimationFrame(look);
  };
  look();
  return moved;
}

/** Both run inside of a page, so each stands alone. */

/** Where the keyboard has come to, as soon as the user can see it there. */
export function newFocus() {
  const control = document.activeElement as HTMLInputElement;
  if (control === document.body || control.matches('[data-seen]')) return null;
  const frame = control.type === 'radio' ? control.closest('label')! : control;
  const { top, bottom } = frame.getBoundingClientRect();
  if (getComputedStyle(frame).outlineStyle !== 'solid' || top < 0 || bottom > innerHeight) return null;
  document.querySelector('[data-seen]')?.removeAttribute('data-seen');
  control.setAttribute('data-seen', '');
  const label = control.getAttribute('aria-label') ?? control.labels?.[0]?.textContent;
  // The tabs inside of a page lie side by side.
  const isTab = control.closest('[role="tablist"]')?.ariaOrientation === 'vertical';
  return { name: (label || control.textContent || '').trim(), isTab };
}

/** Every text that is shown or read out. */
export function textsNow() {
  const visible = [...document.querySelectorAll<HTMLInputElement>('body *')].filter((element) =>
    element.checkVisibility(),
  );
  return visible.flatMap(({ childNodes, ariaLabel, placeholder, title }) => [
    ...[...childNodes].map((node) => (node instanceof Text ? node.data : '')),
    ...[ariaLabel, placeholder, title].map((text) => text ?? ''),
  ]);
}

/** Keeps the keyboard's focus within the page and in sight, where WebKit would lose it. */
export function keepFocus(): void {
  window.addEventListener('keydown', ({ key, shiftKey }) => {
    if (key === 'Tab') requestAnimationFrame(() => stayInPage(shiftKey));
    if (key.startsWith('Arrow')) requestAnimationFrame(showChoice);
  });
}

/** Tab goes round. After the last control it would leave the page for a frame that has none. */
function stayInPage(isBackwards: boolean): void {
  if (document.activeElement !== document.body) return;
  const controls = [...document.querySelectorAll<HTMLElement>('button, input, select, textarea, summary, [tabindex]')];
  const reachable = controls.filter((control) => control.tabIndex >= 0 && control.checkVisibility());
  reachable.at(isBackwards ? -1 : 0)?.focus();
}

/** An arrow key that goes from choice to choice takes the focus along, but neither marks it nor scrolls to it. */
function showChoice(): void {
  const choice = document.activeElement;
  if (!(choice instanceof HTMLInputElement) || choice.type !== 'radio' || choice.matches(':focus-visible')) return;
  choice.blur();
  choice.focus({ focusVisible: true });
}

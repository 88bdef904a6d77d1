/** Keeps the keyboard focus inside the page and visible, where WebKit would lose it. */
export function keepFocus(): void {
  window.addEventListener('keydown', ({ key, shiftKey }) => {
    if (key === 'Tab') requestAnimationFrame(() => stayInPage(shiftKey));
    if (key.startsWith('Arrow')) requestAnimationFrame(showChoice);
  });
}

/** Tab wraps around. WebKit would give the focus to the window's frame, which has no controls. */
function stayInPage(isBackwards: boolean): void {
  if (document.activeElement !== document.body) return;
  const controls = [...document.querySelectorAll<HTMLElement>('button, input, select, textarea, summary, [tabindex]')];
  const reachable = controls.filter((control) => control.tabIndex >= 0 && control.checkVisibility());
  reachable.at(isBackwards ? -1 : 0)?.focus();
}

/** Arrow keys move WebKit's focus between radio buttons without showing or scrolling to it. `focus` does both. */
function showChoice(): void {
  const choice = document.activeElement;
  if (!(choice instanceof HTMLInputElement) || choice.type !== 'radio' || choice.matches(':focus-visible')) return;
  choice.blur();
  choice.focus({ focusVisible: true });
}

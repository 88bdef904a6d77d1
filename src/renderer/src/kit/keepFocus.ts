/**
 * Tab goes round within the page. After the last control WebKit would leave
 * the page for a frame that has none, and the user would look for the focus.
 */
export function keepFocus(): void {
  window.addEventListener('keydown', ({ key, shiftKey }) => {
    if (key !== 'Tab') return;
    requestAnimationFrame(() => {
      if (document.activeElement !== document.body) return;
      const controls = [
        ...document.querySelectorAll<HTMLElement>('button, input, select, textarea, summary, [tabindex]'),
      ];
      const reachable = controls.filter((control) => control.tabIndex >= 0 && control.checkVisibility());
      reachable.at(shiftKey ? -1 : 0)?.focus();
    });
  });
}

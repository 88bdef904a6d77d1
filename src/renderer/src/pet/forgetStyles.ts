let sheet: CSSStyleSheet | undefined;

/**
 * Frees memory. WebKit keeps the computed styles for every value that an inherited CSS variable has ever had, until a
 * style sheet is removed: a pet that moves for a minute would leave a hundred megabytes behind.
 */
export function forgetStyles(): void {
  const next = new CSSStyleSheet();
  // An empty style sheet has no effect.
  next.replaceSync('nothing { top: 0 }');
  const others = document.adoptedStyleSheets.filter((each) => each !== sheet);
  document.adoptedStyleSheets = [...others, next];
  sheet = next;
}

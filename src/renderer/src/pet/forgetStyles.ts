let sheet: CSSStyleSheet | undefined;

/**
 * WebKit keeps the style of every element for each value that a variable above it has ever had, until a style sheet
 * goes. A pet that moves for a minute would leave a hundred megabytes behind.
 */
export function forgetStyles(): void {
  const next = new CSSStyleSheet();
  // An empty one would not count.
  next.replaceSync('nothing { top: 0 }');
  const others = document.adoptedStyleSheets.filter((each) => each !== sheet);
  document.adoptedStyleSheets = [...others, next];
  sheet = next;
}

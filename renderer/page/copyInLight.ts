/** What is copied here stands in letters and tables on white paper: it takes the light colours along, also from a dark window. */
export function copyInLight(page: Document): void {
  const { style } = page.documentElement;
  page.addEventListener('copy', () => {
    style.colorScheme = 'light';
    // Before anything is drawn with them.
    requestAnimationFrame(() => style.removeProperty('color-scheme'));
  });
}

/** As it was written, and beside it as it is read: a letter or a spreadsheet knows no Markdown. */
export function copyMarkdown(text: string): Promise<void> {
  const markup = import('./letterMarkup.tsx').then(({ letterMarkup }) => letterMarkup(text));
  const item = new ClipboardItem({
    'text/plain': new Blob([text], { type: 'text/plain' }),
    'text/html': markup.then(html => new Blob([html], { type: 'text/html' })),
  });
  return navigator.clipboard.write([item]);
}

import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { Markdown } from './Markdown.tsx';

const KEPT =
  /^(?:h\d|p|ul|ol|li|blockquote|pre|table|thead|tbody|tr|th|td|strong|em|del|code|a|br|hr|su[bp]|kbd|u|mark)$/;

const ATTRIBUTES = ['href', 'start', 'value', 'dir'];

/** As it was written, each line by itself. */
function formula({ dataset, previousSibling, nextSibling, lastChild }: HTMLElement): Node[] {
  const lines = (lastChild?.textContent ?? '').split('\n').map(line => line.trim());
  const isLine = dataset['line'] !== undefined;
  const parts = [...(isLine && previousSibling ? [''] : []), ...lines, ...(isLine && nextSibling ? [''] : [])];
  return parts.flatMap((line, at) => [...(at > 0 ? [document.createElement('br')] : []), new Text(line)]);
}

/** What was drawn, without all that only this page has: its colours, its buttons, and what holds them together. */
function bare(node: Node): Node[] {
  if (node instanceof Text) return [new Text(node.data)];
  if (!(node instanceof HTMLElement) || node.matches('button, .CodeBlock-head')) return [];
  if (node.matches('.Formula')) return formula(node);
  if (node instanceof HTMLInputElement) return [new Text(node.checked ? '☑ ' : '☐ ')];
  const { localName, dataset } = node;
  const lines = () => [...node.querySelectorAll('div:not(:has(div))')].map(line => line.textContent.replace(/\n$/, ''));
  const inner = localName === 'pre' ? [new Text(lines().join('\n'))] : [...node.childNodes].flatMap(bare);
  const isTurned = dataset['ownDirection'] !== undefined;
  if (!KEPT.test(localName) && !node.dir) return inner;
  // On this page the headings of an answer stand below others.
  const copy = document.createElement(dataset['depth'] ? `h${dataset['depth']}` : localName);
  for (const name of ATTRIBUTES) if (node.hasAttribute(name)) copy.setAttribute(name, node.getAttribute(name)!);
  if (isTurned) copy.dir = 'auto';
  copy.append(...inner);
  return [copy];
}

/** A text as letters and spreadsheets take it. */
export function letterMarkup(text: string): string {
  const drawn = document.createElement('div');
  const root = createRoot(drawn);
  flushSync(() => root.render(<Markdown text={text} />));
  // Where nothing runs from right to left, nothing has to be said of it.
  if (!drawn.querySelector('[dir="rtl"]')) {
    for (const one of drawn.querySelectorAll('[dir], [data-own-direction]')) {
      one.removeAttribute('dir');
      one.removeAttribute('data-own-direction');
    }
  }
  const html = document.createElement('div');
  html.append(...bare(drawn));
  root.unmount();
  return html.innerHTML;
}

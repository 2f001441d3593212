/** What the person points at, in a form in which it can be told and found again. */
import type { LiveSurfaceRect } from '../../core-adapter/live-surface/liveSurfaceBridge.ts';
import { attributeOf, bodyOf, boxOf, childrenOf, isAlone, nameOf, parentOf, renderedTextOf, rootOf } from './dom.ts';

export const SELECTOR_LIMIT = 512;
const TEXT_LIMIT = 1_200;
const STEPS = 6;
/** So much of a text is looked at. */
const READ_LIMIT = 100_000;
export const OVERLAY_ATTRIBUTE = 'data-vesk-selection-overlay';

export const isOverlay = (element: Element): boolean => attributeOf(element, OVERLAY_ATTRIBUTE) !== null;
const UNSEEN: ReadonlySet<string> = new Set(['script', 'style', 'template', 'noscript']);

type ToOther = (element: Element) => Element | null;

/** The element itself or the next one in that direction that a person may see. */
export function nearestSeenElement(element: Element | null, on: ToOther): Element | null {
  let at = element;
  while (at && (isOverlay(at) || UNSEEN.has(nameOf(at)))) at = on(at);
  return at;
}
export const sibling = (element: Element, on: ToOther): Element | null => nearestSeenElement(on(element), on);

/** A short path, outermost step first. */
export function selectorFor(element: Element): string {
  const steps: string[] = [];
  for (let at: Element | null = element; at && at !== rootOf() && steps.length < STEPS; at = parentOf(at)) {
    const id = attributeOf(at, 'id');
    if (id) {
      const own = `#${CSS.escape(id)}`;
      if (isAlone(own)) {
        steps.unshift(own);
        break;
      }
    }
    const name = nameOf(at);
    const parent = parentOf(at);
    const alike = parent ? [...childrenOf(parent)].filter(one => nameOf(one) === name) : [];
    steps.unshift(CSS.escape(name) + (alike.length > 1 ? `:nth-of-type(${alike.indexOf(at) + 1})` : ''));
    if (!parent || at === bodyOf()) break;
  }
  return steps.join(' > ').slice(0, SELECTOR_LIMIT);
}

const IMPLICIT_ROLES: Readonly<Record<string, string>> = {
  a: 'link',
  article: 'article',
  aside: 'complementary',
  button: 'button',
  dialog: 'dialog',
  figure: 'figure',
  footer: 'contentinfo',
  form: 'form',
  h1: 'heading',
  h2: 'heading',
  h3: 'heading',
  h4: 'heading',
  h5: 'heading',
  h6: 'heading',
  header: 'banner',
  hr: 'separator',
  img: 'img',
  input: 'textbox',
  li: 'listitem',
  main: 'main',
  nav: 'navigation',
  ol: 'list',
  option: 'option',
  p: 'paragraph',
  progress: 'progressbar',
  section: 'region',
  select: 'combobox',
  table: 'table',
  td: 'cell',
  textarea: 'textbox',
  th: 'columnheader',
  tr: 'row',
  ul: 'list',
};

export function roleFor(element: Element): string | undefined {
  const [given = ''] = (attributeOf(element, 'role') ?? '').trim().toLowerCase().split(/\s+/);
  if (/^[a-z]{1,32}$/.test(given)) return given;
  const name = nameOf(element);
  if (name === 'a' && attributeOf(element, 'href') === null) return undefined;
  return Object.hasOwn(IMPLICIT_ROLES, name) ? IMPLICIT_ROLES[name] : undefined;
}

const textOf = (element: Element) =>
  renderedTextOf(element).slice(0, READ_LIMIT).replace(/\s+/g, ' ').trim().slice(0, TEXT_LIMIT);

const share = (value: number) => Math.min(1, Math.max(0, value));

/** What can be seen of the element, as parts of the viewport; null when that is nothing. */
export function visibleRect(element: Element): LiveSurfaceRect | null {
  const [across, down] = [Math.max(1, innerWidth), Math.max(1, innerHeight)];
  const { left, top, right, bottom } = boxOf(element);
  const [x, y] = [share(left / across), share(top / down)];
  const [width, height] = [share(Math.min(right, across) / across) - x, share(Math.min(bottom, down) / down) - y];
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

const TAG = /^[a-z][a-z0-9-]{0,63}$/;

export function factsOf(element: Element) {
  const rect = visibleRect(element);
  if (!rect) return null;
  const tagName = nameOf(element);
  const role = roleFor(element);
  return {
    kind: 'element',
    selector: selectorFor(element),
    text: textOf(element),
    rect,
    viewport: {
      width: Math.max(1, Math.round(innerWidth)),
      height: Math.max(1, Math.round(innerHeight)),
      scrollX: Math.round(scrollX),
      scrollY: Math.round(scrollY),
    },
    ...(TAG.test(tagName) && { tagName }),
    ...(role && { role }),
  };
}

/** For ears. */
export function describeElement(element: Element): string {
  const text = textOf(element);
  const name = attributeOf(element, 'aria-label') || text;
  return [roleFor(element) ?? nameOf(element), name.slice(0, 80)].filter(Boolean).join(' ');
}

/** One element of the page at a time shows what Core makes of it, and can have its own content back. */
import { isRecord } from '../../shared/reading/read.ts';
import {
  attributeOf,
  attributesOf,
  childNodesOf,
  copyOf,
  dropAttribute,
  foundElement,
  isInPage,
  nameOf,
  replaceChildren,
  setAttribute,
} from './dom.ts';
import { isOverlay, SELECTOR_LIMIT, selectorFor } from './elements.ts';
import { addMarquee } from './overlay.ts';
import { sanitizeFragment } from './sanitizeFragment.ts';

const HTML_LIMIT = 262_144;

interface Edit {
  selector: string;
  element: Element;
  /** As they were when it began. */
  attributes: [name: string, value: string][];
  children: Node[];
  marquee: ReturnType<typeof addMarquee>;
}
type Reason = 'ok' | 'busy' | 'selector_unresolved' | 'not_editing' | 'invalid' | 'too_large';

const attributesIn = (element: Element) =>
  [...attributesOf(element)].map(({ name, value }): [string, string] => [name, value]);

/** The page's own handlers stay: taken away and given back from here, each would run twice. */
function takeAttributes(element: Element, attributes: readonly [name: string, value: string][]) {
  const wanted = new Map(attributes);
  const isKept = (name: string) => wanted.has(name) || name === 'aria-busy' || /^on/i.test(name);
  for (const [name] of attributesIn(element)) if (!isKept(name)) dropAttribute(element, name);
  for (const [name, value] of wanted) if (attributeOf(element, name) !== value) setAttribute(element, name, value);
}

const markBusy = (element: Element) => setAttribute(element, 'aria-busy', 'true');

export function createElementEdit(of: {
  selected(): Element | null;
  say(zh: string, en: string): void;
  /** The boxes have to be drawn again. */
  changed(): void;
}) {
  let edit: Edit | null = null;

  function resolve(selector: string): Element | null {
    const element = foundElement(selector);
    if (element && !isOverlay(element)) return element;
    const selected = of.selected();
    return selected && isInPage(selected) && selectorFor(selected) === selector ? selected : null;
  }

  function begin(selector: string): Reason {
    if (edit) return edit.selector === selector ? 'ok' : 'busy';
    const element = resolve(selector);
    if (!element) return 'selector_unresolved';
    const attributes = attributesIn(element);
    const marquee = addMarquee(of.changed);
    edit = { selector, element, attributes, children: [...childNodesOf(element)].map(copyOf), marquee };
    markBusy(element);
    of.changed();
    marquee.place(element);
    of.say('正在修改所选内容…', 'Editing the selected content…');
    return 'ok';
  }

  function preview(selector: string, html: unknown): Reason {
    if (typeof html !== 'string') return 'invalid';
    if (html.length > HTML_LIMIT) return 'too_large';
    if (edit?.selector !== selector || !isInPage(edit.element)) return 'not_editing';
    const { element, marquee } = edit;
    const fragment = sanitizeFragment(html);
    const nodes = fragment.filter(node => node instanceof Element || node.textContent?.trim());
    const [only] = nodes;
    if (nodes.length === 1 && only instanceof Element && nameOf(only) === nameOf(element)) {
      takeAttributes(element, attributesIn(only));
      replaceChildren(element, ...childNodesOf(only));
    } else replaceChildren(element, ...fragment);
    markBusy(element);
    marquee.place(element);
    return 'ok';
  }

  function rollback(selector: string): Reason {
    if (edit?.selector !== selector) return 'not_editing';
    const { element, attributes, children, marquee } = edit;
    takeAttributes(element, attributes);
    replaceChildren(element, ...children.map(copyOf));
    markBusy(element);
    marquee.place(element);
    return 'ok';
  }

  function end(selector: string, status: unknown): Reason {
    if (status !== 'success' && status !== 'failed') return 'invalid';
    if (edit?.selector !== selector) return 'not_editing';
    const { element, marquee } = edit;
    edit = null;
    dropAttribute(element, 'aria-busy');
    marquee.end(status);
    if (status === 'failed') of.say('修改失败，已恢复原内容。', 'The edit failed. The original content is back.');
    else of.say('修改完成。', 'Edit applied.');
    return 'ok';
  }

  function carryOut(type: string, selector: string, { html, status }: Record<string, unknown>): Reason {
    switch (type) {
      case 'edit.begin':
        return begin(selector);
      case 'edit.preview':
        return preview(selector, html);
      case 'edit.rollback':
        return rollback(selector);
      case 'edit.end':
        return end(selector, status);
      default:
        return 'invalid';
    }
  }

  return {
    element: () => edit?.element ?? null,
    follow: () => edit?.marquee.place(edit.element),
    /** Gives the one answer to a command. */
    command(type: string, sent: unknown) {
      const command = isRecord(sent) ? sent : {};
      const seq = Number.isSafeInteger(command.seq) ? command.seq : null;
      const { selector } = command;
      if (typeof selector !== 'string' || selector === '' || selector.length > SELECTOR_LIMIT) {
        return { seq, type, selector: '', ok: false, reason: 'invalid' };
      }
      let reason: Reason;
      try {
        reason = carryOut(type, selector, command);
      } catch {
        // The page's policy may refuse all markup that comes as text.
        reason = 'invalid';
      }
      return { seq, type, selector, ok: reason === 'ok', reason };
    },
  };
}

/**
 * Members of the page's own nodes, as the platform made them. A page may name a field of a form, or a picture, like one of
 * them, and would otherwise decide what this script gets to see.
 */
function getter<T extends object, K extends keyof T & string>(prototype: T, name: K): (node: T) => T[K] {
  const { get } = Object.getOwnPropertyDescriptor(prototype, name)!;
  return node => get!.call(node) as T[K];
}

export const childNodesOf = getter(Node.prototype, 'childNodes');
export const parentOf = getter(Node.prototype, 'parentElement');
const textContentOf = getter(Node.prototype, 'textContent');
export const isInPage = getter(Node.prototype, 'isConnected');
export const attributesOf = getter(Element.prototype, 'attributes');
export const childrenOf = getter(Element.prototype, 'children');
export const firstChildOf = getter(Element.prototype, 'firstElementChild');
export const nextElementOf = getter(Element.prototype, 'nextElementSibling');
export const previousElementOf = getter(Element.prototype, 'previousElementSibling');
const localNameOf = getter(Element.prototype, 'localName');
const namespaceOf = getter(Element.prototype, 'namespaceURI');
const innerTextOf = getter(HTMLElement.prototype, 'innerText');

export const nameOf = (element: Element): string => localNameOf(element).toLowerCase();
export const renderedTextOf = (element: Element): string =>
  (element instanceof HTMLElement ? innerTextOf(element) : textContentOf(element)) ?? '';
export const attributeOf = (element: Element, name: string): string | null =>
  Element.prototype.getAttribute.call(element, name);
export const setAttribute = (element: Element, name: string, value: string): void =>
  Element.prototype.setAttribute.call(element, name, value);
export const dropAttribute = (element: Element, name: string): void =>
  Element.prototype.removeAttribute.call(element, name);
export const boxOf = (element: Element): DOMRect => Element.prototype.getBoundingClientRect.call(element);
export const replaceChildren = (element: Element, ...children: Node[]): void =>
  Element.prototype.replaceChildren.call(element, ...children);
export const copyOf = (node: Node): Node => Node.prototype.cloneNode.call(node, true);
export const intoView = (element: Element): void =>
  Element.prototype.scrollIntoView.call(element, { block: 'nearest', inline: 'nearest' });

const ofDocument = <K extends keyof Document & string>(name: K) => {
  const read = getter(Document.prototype, name);
  return () => read(document);
};
export const rootOf = ofDocument('documentElement') as () => Element | null;
export const bodyOf = ofDocument('body') as () => HTMLElement | null;
export const focusedElementOf = ofDocument('activeElement');
export const makeElement = <Tag extends 'div' | 'template'>(tag: Tag): HTMLElementTagNameMap[Tag] =>
  (Document.prototype.createElement as (tag: Tag) => HTMLElementTagNameMap[Tag]).call(document, tag);

/** An empty element of the same name, without any attribute. */
export const makeBareElement = (element: Element): Element =>
  Document.prototype.createElementNS.call(document, namespaceOf(element), localNameOf(element));

/** Null also for what is no selector. */
export function foundElement(selector: string): Element | null {
  try {
    return Document.prototype.querySelector.call(document, selector);
  } catch {
    return null;
  }
}
export const isAlone = (selector: string): boolean =>
  Document.prototype.querySelectorAll.call(document, selector).length === 1;

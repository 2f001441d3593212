/** What can be pressed in a page, and what has the keyboard there. */

/** Any element, with what only fields have. */
export type PageElement = HTMLElement &
  Partial<
    Pick<
      HTMLInputElement,
      | 'alt'
      | 'autocomplete'
      | 'checked'
      | 'disabled'
      | 'form'
      | 'name'
      | 'placeholder'
      | 'readOnly'
      | 'select'
      | 'type'
      | 'value'
    >
  > & { labels?: NodeListOf<HTMLLabelElement> | null; control?: HTMLElement | null };

export type Controls = ReturnType<typeof makeControls>;

export function makeControls() {
  const ROLES = [
    ...['button', 'link', 'checkbox', 'radio', 'switch', 'tab', 'option', 'menuitem', 'menuitemcheckbox'],
    ...['menuitemradio', 'treeitem', 'slider', 'spinbutton', 'textbox', 'searchbox', 'combobox'],
  ];
  /** What answers a press by itself. Who only listens, as a page's own counters do, is not known here. */
  const CONTROLS = [
    'a[href],button,input:not([type=hidden]),select,textarea,summary,label,iframe,audio[controls],video[controls]',
    '[contenteditable=""],[contenteditable=true],[onclick],[tabindex]:not([tabindex^="-"])',
    ...ROLES.map(role => `[role=${role}]`),
  ].join();
  const PRESSABLE = [
    'a[href],button,input,select,textarea,summary,label,[contenteditable=""],[contenteditable=true]',
    '[role=button],[role=link],[role=menuitem],[role=textbox]',
  ].join();

  /** The control that a press on the element works on: the button around a text, the field of a label. */
  function pressed(start: Node): PageElement {
    const at = (start.nodeType === 3 ? start.parentElement : start) as PageElement;
    for (let node: PageElement | null = at; node; ) {
      const found: PageElement | null = node.closest?.(PRESSABLE) ?? null;
      if (found) return found.localName === 'label' && found.control ? found.control : found;
      node = ((node.getRootNode() as ShadowRoot).host as PageElement | undefined) ?? null;
    }
    return at;
  }

  /** Through frames and shadow trees that the page lets itself look into. */
  function focused(): PageElement | null {
    let element = document.activeElement;
    for (;;) {
      let inner = element?.shadowRoot?.activeElement;
      if (!inner && element && /^i?frame$/i.test(element.localName)) {
        try {
          inner = (element as HTMLIFrameElement).contentDocument?.activeElement;
        } catch {}
      }
      if (!inner) return element as PageElement | null;
      element = inner;
    }
  }

  return { CONTROLS, pressed, focused };
}

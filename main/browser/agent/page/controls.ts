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

  /**
   * Fields hide the members of their form that are called like them, and pictures those of their document: both are read through
   * their prototypes.
   */
  function own<Holder extends Node>(holder: Holder): Holder {
    const { localName } = holder as unknown as Element;
    if (typeof localName === 'string' && localName !== 'form') return holder;
    return new Proxy(holder, {
      get(_, name) {
        for (let at = Object.getPrototypeOf(holder); at; at = Object.getPrototypeOf(at)) {
          const found = Object.getOwnPropertyDescriptor(at, name);
          if (found?.get) return found.get.call(holder);
          if (found) return typeof found.value === 'function' ? found.value.bind(holder) : found.value;
        }
        return undefined;
      },
    });
  }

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
    let element = own(document).activeElement;
    for (;;) {
      let inner = element?.shadowRoot?.activeElement;
      if (!inner && element && /^i?frame$/i.test(element.localName)) {
        try {
          const page = (element as HTMLIFrameElement).contentDocument;
          inner = page && own(page).activeElement;
        } catch {}
      }
      if (!inner) return element as PageElement | null;
      element = inner;
    }
  }

  /** Editors draw what is written beside the field that it is written in. */
  function isDrawn(field: HTMLElement): boolean {
    const { width, height } = field.getBoundingClientRect();
    const around = field.parentElement;
    return width > 3 && height > 3 && getComputedStyle(field).opacity !== '0' && !(around && around.offsetHeight < 4);
  }

  return { CONTROLS, own, pressed, focused, isDrawn };
}

/**
 * All that the assistant's work ever runs in a page. They are texts, so that no bundler renames or adds what the page
 * would not know, and what the model sends reaches them as arguments alone.
 */

/** The control that a press on the element works on: the button around a text, the field of a label. */
const PRESSED = `
  const pressed = start => {
    const pressable = 'a[href],button,input,select,textarea,summary,label,[contenteditable=""],[contenteditable=true],[role=button],[role=link],[role=menuitem],[role=textbox]';
    let at = start && start.nodeType === 3 ? start.parentElement : start;
    for (let node = at; node; ) {
      const found = node.closest && node.closest(pressable);
      if (found) return found.localName === 'label' && found.control ? found.control : found;
      const root = node.getRootNode();
      node = root.host || null;
    }
    return at;
  };`;

/** Through frames and shadow trees that the page lets itself look into. */
const FOCUSED = `
  const focused = () => {
    let element = document.activeElement;
    for (;;) {
      let inner = element && element.shadowRoot && element.shadowRoot.activeElement;
      if (!inner && element && /^i?frame$/i.test(element.localName)) {
        try { inner = element.contentDocument && element.contentDocument.activeElement; } catch {}
      }
      if (!inner) return element;
      element = inner;
    }
  };`;

export const EXECUTOR_FIXED_FUNCTIONS = {
  readText: `function () {
    const texts = [];
    const look = root => {
      for (const element of root.querySelectorAll('*')) {
        if (element.shadowRoot) {
          for (const child of element.shadowRoot.children) {
            if (child.localName !== 'style' && child.innerText) texts.push(child.innerText);
          }
          look(element.shadowRoot);
        }
        if (element.localName === 'iframe' || element.localName === 'frame') {
          let inner = null;
          try { inner = element.contentDocument; } catch {}
          if (inner && inner.body && element.getClientRects().length) {
            texts.push(inner.body.innerText);
            look(inner);
          }
        }
      }
    };
    if (document.body) {
      texts.push(document.body.innerText);
      look(document);
    }
    return { text: texts.filter(Boolean).join('\\n\\n') };
  }`,

  inspect: `function (isFocused) {
    ${PRESSED} ${FOCUSED}
    const element = isFocused ? focused() : pressed(this);
    if (!element || !element.getAttribute) return null;
    const said = name => element.getAttribute(name) || '';
    const tag = element.localName;
    const type = tag === 'input' || tag === 'button' ? element.type : said('type');
    const form = element.form || element.closest('form');
    const fields = form ? [...form.elements] : [];
    const about = field =>
      [field.type, field.name, field.id, field.autocomplete, field.placeholder, field.getAttribute('aria-label')].join(' ').toLowerCase();
    const isSearch = field => field.type === 'search' || /combobox|searchbox/.test(field.getAttribute('role') || '') || field.name === 'q';
    const isShown = field => field.type !== 'hidden' && field.localName !== 'fieldset' && field.localName !== 'button' && !/^(submit|reset|button|image)$/.test(field.type);
    const has = words => fields.some(field => isShown(field) && !isSearch(field) && words.test(about(field)));
    const isButton = tag === 'button' || (tag === 'input' && /^(submit|reset|button|image)$/.test(type));
    const isText = (tag === 'input' && !isButton && !/^(checkbox|radio|file|range|color|hidden)$/.test(type)) || tag === 'textarea' || element.isContentEditable;
    const labels = element.labels ? [...element.labels].map(label => label.innerText).join(' ') : '';
    const words = isButton ? element.innerText || element.value : isText || tag === 'select' ? labels : element.innerText;
    return {
      tag, type,
      autocomplete: said('autocomplete'),
      inForm: Boolean(form),
      personal: has(/e-?mail|\\btel\\b|phone|mobile|(given|family|first|last|full|user)[-_ ]?name|address|street|postal|zip|birth|bday|passport|ssn|password|姓名|电话|手机|邮箱|地址|身份证/),
      payment: has(/\\bcc-|card[-_ ]?(number|no)|cvv|cvc|iban|account[-_ ]?number|卡号|银行/),
      posting: fields.some(field => field.localName === 'textarea' && isShown(field) && !isSearch(field)) ||
        Boolean(form && form.querySelector('[contenteditable=""],[contenteditable=true]')),
      isSubmit: Boolean(element.form) && (type === 'submit' || type === 'image') && isButton,
      isFile: tag === 'input' && type === 'file',
      download: tag === 'a' && element.hasAttribute('download'),
      editable: Boolean(isText) && !element.readOnly && !element.disabled,
      isSelect: tag === 'select',
      disabled: Boolean(element.disabled) || said('aria-disabled') === 'true',
      words: String(words || said('aria-label') || said('alt') || '').trim().replace(/\\s+/g, ' ').slice(0, 120),
      hint: ['aria-label', 'placeholder', 'title', 'name', 'id'].map(said).filter(Boolean).join(' ').replace(/[-_]+/g, ' ').slice(0, 200),
      pressable: isButton || tag === 'summary' || (tag === 'a' && element.hasAttribute('href')) || (tag === 'input' && type === 'file') || /^(button|link|menuitem)$/.test(said('role')),
      hasFocus: document.hasFocus(),
    };
  }`,

  prepareType: `function () {
    ${PRESSED} ${FOCUSED}
    const element = this.isContentEditable ? this : pressed(this);
    const type = element.localName === 'input' ? element.type : '';
    if (/^(date|datetime-local|month|week|time|color|range|checkbox|radio|file|button|submit|reset|image)$/.test(type)) return false;
    const page = element.ownerDocument;
    const selection = page.defaultView.getSelection();
    const hadCaret = selection.rangeCount > 0 && element.contains(selection.anchorNode);
    page.defaultView.focus();
    element.focus({ preventScroll: true });
    if (typeof element.select === 'function') element.select();
    // The engine begins before what is written there.
    else if (element.isContentEditable && !hadCaret) selection.selectAllChildren(element), selection.collapseToEnd();
    // Each frame on the way must have it, too.
    for (let view = page.defaultView; view !== view.parent; view = view.parent) {
      const frame = view.frameElement;
      if (!frame || frame.ownerDocument.activeElement !== frame) return false;
    }
    const at = focused();
    return at === element || (element.isContentEditable && element.contains(at)) || (at && at.isContentEditable && at.contains(element));
  }`,

  /** Of a field that no text goes into, such as a date: false where that is no value of its kind. */
  setValue: `function (value) {
    ${PRESSED}
    const element = pressed(this);
    if (element.disabled || element.readOnly) return false;
    const before = element.value;
    element.focus({ preventScroll: true });
    element.value = value;
    if (element.value !== value) {
      element.value = before;
      return false;
    }
    element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
    return true;
  }`,

  selectOptions: `function (values) {
    ${PRESSED}
    const element = pressed(this);
    if (!element || element.localName !== 'select') return { ok: false, reason: 'not_a_select' };
    if (element.disabled) return { ok: false, reason: 'disabled' };
    const clean = text => text.replace(/\\s+/g, ' ').trim();
    const options = [...element.options].filter(option => !option.disabled);
    const chosen = values.map(value =>
      options.find(option => option.value === value) || options.find(option => clean(option.label || option.text) === clean(value)));
    if (chosen.includes(undefined) || (!element.multiple && chosen.length > 1)) return { ok: false, reason: 'option_not_found' };
    element.focus({ preventScroll: true });
    for (const option of element.options) option.selected = chosen.includes(option);
    element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
    return { ok: true };
  }`,

  scrollIntoCenter: `function () {
    this.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  }`,

  /** With its bars to scroll by, as a picture shows it. */
  viewSize: `function () {
    return { width: innerWidth, height: innerHeight };
  }`,

  /** Where the page then is: it may be too short to get there. */
  scrollPage: `function (x, y) {
    const told = { x: scrollX, y: scrollY };
    scrollTo({ left: x, top: y, behavior: 'instant' });
    return { from: told, x: scrollX, y: scrollY };
  }`,

  /** Whether a press on the other node is one on this element: a text within it, or what lies around it. */
  isPressedBy: `function (other) {
    const holds = (outer, inner) => {
      for (let at = inner; at; at = at.parentNode || at.host) if (at === outer) return true;
      return false;
    };
    return holds(this, other) || holds(other, this);
  }`,
} as const;

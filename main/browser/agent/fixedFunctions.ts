/**
 * All that the assistant's work ever runs in a page. They are texts, so that no bundler renames or adds what the page
 * would not know, and what the model sends reaches them as arguments alone.
 */

import { MEMORY_FUNCTIONS, SAME_THING } from './sameThing.ts';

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

/** What answers a press by itself. Who only listens, as a page's own counters do, is not known here. */
const CONTROLS = `
  const CONTROLS = 'a[href],button,input:not([type=hidden]),select,textarea,summary,label,iframe,audio[controls],video[controls],[contenteditable=""],[contenteditable=true],[onclick],[tabindex]:not([tabindex^="-"]),' +
    ['button', 'link', 'checkbox', 'radio', 'switch', 'tab', 'option', 'menuitem', 'menuitemcheckbox', 'menuitemradio', 'treeitem', 'slider', 'spinbutton', 'textbox', 'searchbox', 'combobox'].map(role => '[role=' + role + ']').join();`;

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
  ...MEMORY_FUNCTIONS,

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

  /** `agreed`: as `same.compare` takes it. */
  inspect: `function (isFocused, isLying, agreed) {
    ${PRESSED} ${FOCUSED} ${CONTROLS} ${SAME_THING}
    let element = isFocused ? focused() : pressed(this);
    if (!element || !element.getAttribute) return null;
    const { isStill, isSame, before, now } = same.compare(isFocused || isLying || !this.getAttribute ? element : this, agreed);
    // For a press that comes right after this look.
    if (!isFocused) this.isSame = isStill;
    // Where nothing is a control by its kind, a script listens around it, as far as the pointer is a hand.
    const outer = () => isLying && !element.matches(CONTROLS) && element.parentElement;
    const isHand = one => one && one.offsetHeight <= 64 && getComputedStyle(one).cursor === 'pointer';
    while (isHand(outer())) element = element.parentElement;
    const said = name => element.getAttribute(name) || '';
    const tag = element.localName;
    const type = tag === 'input' || tag === 'button' ? element.type : said('type');
    const form = element.form || element.closest('form');
    const fields = form ? [...form.elements] : [];
    const about = field =>
      [field.type, field.name, field.id, field.autocomplete, field.placeholder, field.getAttribute('aria-label')].join(' ').toLowerCase();
    const isSearch = field => field.type === 'search' || /combobox|searchbox/.test(field.getAttribute('role') || '') || field.name === 'q';
    const isShown = field => field.type !== 'hidden' && field.localName !== 'fieldset' && field.localName !== 'button' && !/^(submit|reset|button|image)$/.test(field.type);
    const submits = fields.find(one => /^(submit|image)$/.test(one.type));
    const has = words => fields.some(field => isShown(field) && !isSearch(field) && words.test(about(field)));
    const isButton = tag === 'button' || (tag === 'input' && /^(submit|reset|button|image)$/.test(type));
    const isText = (tag === 'input' && !isButton && !/^(checkbox|radio|file|range|color|hidden)$/.test(type)) || tag === 'textarea' || element.isContentEditable;
    const labels = element.labels ? [...element.labels].map(label => label.innerText).join(' ') : '';
    // What stands on a control within it is that one's.
    const ownWords = () => [...element.querySelectorAll(CONTROLS)].slice(0, 50).reduce((text, inner) => text.replace(inner.innerText || ' ', ' '), element.innerText || '');
    // Where only a script opens the chooser, its field lies in or beside what is pressed, unseen.
    const opensFiles = () => {
      const isAround = element.querySelector('input[type=file]') !== null;
      const part = isAround ? element : element.parentElement || element;
      if (!part.querySelector('input[type=file]')) return false;
      const near = part.querySelectorAll(CONTROLS);
      const isUnseen = one => one.type === 'file' && (one.offsetWidth < 3 || one.offsetHeight < 3 || !one.checkVisibility({ opacityProperty: true, visibilityProperty: true }));
      const others = [...near].filter(one => one !== element && !isUnseen(one));
      return [...near].some(isUnseen) && others.length <= (isAround ? 1 : 0);
    };
    // What only those hear who can't see it, and, where nothing is written, what pictures show.
    const isOwn = one => [null, element].includes(one.closest(CONTROLS)) || one.closest(CONTROLS).contains(element);
    const toldBy = one => [one.getAttribute('aria-label'), one.getAttribute('alt'), one.getAttribute('title'), one.localName === 'title' && one.textContent];
    const told = isWritten => [
      ...said('aria-labelledby').split(/\\s+/).map(id => id && element.getRootNode().getElementById?.(id)?.textContent),
      said('aria-label'),
      ...(isWritten ? [] : [element, ...element.querySelectorAll('[aria-label],[alt],[title],title')].slice(0, 50).filter(isOwn).flatMap(toldBy)),
    ];
    const words = isButton ? element.innerText || element.value : isText || tag === 'select' ? labels : ownWords();
    return {
      tag, type,
      autocomplete: said('autocomplete'),
      role: said('role'),
      leadsTo: same.leadsTo(element),
      isChoice: type === 'radio' || /^(tab|radio)$/.test(said('role')),
      inForm: Boolean(form),
      personal: has(/e-?mail|\\btel\\b|phone|mobile|(given|family|first|last|full|user)[-_ ]?name|address|street|postal|zip|birth|bday|passport|ssn|password|姓名|电话|手机|邮箱|地址|身份证/),
      payment: has(/\\bcc-|card[-_ ]?(number|no)|cvv|cvc|iban|account[-_ ]?number|卡号|银行/),
      posting: fields.some(field => field.localName === 'textarea' && isShown(field) && !isSearch(field)) ||
        Boolean(form && form.querySelector('[contenteditable=""],[contenteditable=true]')),
      submits: String(submits ? submits.innerText || submits.value || submits.getAttribute('aria-label') || submits.alt || '' : '').trim().replace(/\\s+/g, ' ').slice(0, 120),
      isSubmit: Boolean(element.form) && (type === 'submit' || type === 'image') && isButton,
      isFile: (tag === 'input' && type === 'file') || (!isText && opensFiles()),
      download: tag === 'a' && element.hasAttribute('download'),
      editable: Boolean(isText) && !element.readOnly && !element.disabled,
      isSelect: tag === 'select',
      isInert: element.matches(':disabled'),
      disabled: Boolean(element.disabled) || said('aria-disabled') === 'true',
      words: String(words || said('aria-label') || said('alt') || '').trim().replace(/\\s+/g, ' ').slice(0, 120),
      told: told(words.trim() !== '').filter(Boolean).join(' ').trim().replace(/\\s+/g, ' ').slice(0, 200),
      hint: ['aria-label', 'placeholder', 'title', 'name', 'id'].map(said).filter(Boolean).join(' ').replace(/[-_]+/g, ' ').slice(0, 200),
      pressable: isButton || tag === 'summary' || (tag === 'a' && element.hasAttribute('href')) || (tag === 'input' && type === 'file') || /^(button|link|menuitem)$/.test(said('role')) ||
        // Others listen to keys as well, unless they are a part of the page.
        (!isText && !('form' in element) && !/^(html|body|i?frame)$/.test(tag) && words.trim().length <= 100),
      hasFocus: document.hasFocus(),
      isRich: Boolean(element.isContentEditable),
      isFilled: Boolean(isText) && Boolean((element.isContentEditable ? element.innerText : element.value || '').trim()),
      isSame, before, now,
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
    return at === element || element.getRootNode().activeElement === element || (element.isContentEditable && element.contains(at)) || (at && at.isContentEditable && at.contains(element));
  }`,

  /**
   * Set up right before a press: one that would land on something else, since the page has just moved, never gets there.
   * `isPress` was left by `pressPlace`; nobody but these functions sees it.
   */
  guardPress: `function () {
    const { isPress, isSame, lastPress } = this;
    if (lastPress) lastPress.end();
    this.lastPress = undefined;
    const view = this.ownerDocument.defaultView;
    for (let root = this.getRootNode(); root.host; root = root.host.getRootNode()) if (root.mode === 'closed') return;
    if (!isPress) return;
    const kinds = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'contextmenu'];
    const end = () => kinds.forEach(kind => view.removeEventListener(kind, hear, true));
    const state = { isMissed: null, isClicked: false, end };
    const hear = event => {
      const isOther = !isPress(event.composedPath()[0]);
      state.isMissed ??= isOther || Boolean(isSame && !isSame());
      if (/click|menu/.test(event.type)) {
        // A release beside it makes a click of what holds both.
        state.isClicked = !isOther;
        // The second half of a double press would land there, too.
        if (!state.isMissed) end();
      }
      if (!state.isMissed) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    kinds.forEach(kind => view.addEventListener(kind, hear, true));
    setTimeout(end, 500);
    this.lastPress = state;
  }`,

  /**
   * Null when no press came where the element is, or no click came of it: the page may have changed between the two.
   * Undefined where nobody listened.
   */
  hasMissed: `function () {
    if (!this.lastPress) return undefined;
    const { isMissed, isClicked, end } = this.lastPress;
    end();
    // What works by the press alone is often gone by then, and a list of the system takes the rest.
    const waits = this.isConnected && this.getClientRects().length > 0 && this.localName !== 'select';
    return isMissed === false && !isClicked && waits ? null : isMissed;
  }`,

  /** Null where what is written is drawn elsewhere. */
  heldText: `function () {
    ${PRESSED}
    const element = this.isContentEditable ? this : pressed(this);
    const { width, height } = element.getBoundingClientRect();
    const around = element.parentElement;
    const isDrawn = width > 3 && height > 3 && getComputedStyle(element).opacity !== '0' && !(around && around.offsetHeight < 4);
    if (!isDrawn) return null;
    return element.isContentEditable ? element.innerText : element.value;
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

  /** Of what has no box of its own but that of all it holds, such as a link around a whole card. */
  innerBox: `function () {
    const view = this.ownerDocument.defaultView;
    if (view !== view.parent || view.getComputedStyle(this).display !== 'contents') return null;
    const range = this.ownerDocument.createRange();
    range.selectNodeContents(this);
    const first = [...this.querySelectorAll('*')].find(one => one.getClientRects().length > 0);
    if (first) first.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
    const { x, y, width, height } = range.getBoundingClientRect();
    return { x, y, width, height };
  }`,

  scrollIntoCenter: `function () {
    const { width, height } = this.getBoundingClientRect();
    const shown = width * height < 2 && this.labels && this.labels[0] ? this.labels[0] : this;
    shown.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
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

  /**
   * Where a press is one on this element and on nothing else that could be pressed: on its first visible piece, its own
   * words, any other place of it, or its label. Counted in its own document. The others are elements in it that
   * only a script makes pressable.
   */
  pressPlace: `function (...heard) {
    ${CONTROLS}
    const page = this.ownerDocument;
    const view = page.defaultView;
    const up = node => node.parentNode || node.host || null;
    const isControl = node => Boolean(node.matches) && node.matches(CONTROLS);
    const controlOf = node => {
      while (node && !isControl(node)) node = up(node);
      return node && node.localName === 'label' && node.control ? node.control : node;
    };
    const around = isControl(this) ? null : controlOf(this);
    const inner = new Set([...this.querySelectorAll(CONTROLS)].filter(one => one.getClientRects().length > 0).map(controlOf));
    const top = (x, y) => {
      const root = this.getRootNode();
      let hit = (root.elementFromPoint ? root : page).elementFromPoint(x, y);
      while (hit && hit.shadowRoot) {
        const deeper = hit.shadowRoot.elementFromPoint(x, y);
        if (!deeper || deeper === hit) break;
        hit = deeper;
      }
      // Something of the page around may lie over its frame.
      for (let inner = view; hit && inner !== inner.parent; inner = inner.parent) {
        const frame = inner.frameElement;
        if (!frame) break;
        const drawn = frame.getBoundingClientRect();
        x = drawn.left + (frame.clientLeft + x) * (drawn.width / frame.offsetWidth);
        y = drawn.top + (frame.clientTop + y) * (drawn.height / frame.offsetHeight);
        const around = frame.getRootNode().elementFromPoint(x, y);
        if (around !== frame) return around;
      }
      return hit;
    };
    const OWN = 3;
    const box = this.getBoundingClientRect();
    // Beside so small a thing as the hidden field of an editor a press lands as well.
    const isTiny = box.width < 3 || box.height < 3;
    // A field that is not drawn is pressed by the box that is drawn for it.
    const isUnseen = isTiny || view.getComputedStyle(this).opacity === '0';
    const isOffered = node => node.offsetWidth > 0 && node.offsetHeight > 0 && !node.closest('[aria-hidden=true]');
    const rankOf = hit => {
      let rank = OWN;
      // What a page gives a control of its own to draw lies in that control, which is not seen from here.
      let passed = hit !== this && hit && hit.shadowRoot && hit.shadowRoot.querySelector(CONTROLS) ? hit : null;
      for (let at = hit; at; at = up(at)) {
        if (at === this && isTiny) return 1;
        if (at === this || at === around || (at.localName === 'label' && at.control === this)) return passed ? (inner.size === 1 ? 1 : 0) : rank;
        if (at.contains(this)) {
          // What is drawn over a control belongs to it where nothing else is around.
          if (passed || at === page.body || at === page.documentElement || isControl(at)) return 0;
          const isOnly = [...at.querySelectorAll(CONTROLS)].filter(isOffered).every(one => this.contains(one) || controlOf(one) === this);
          const isFitting = at.offsetWidth <= 2 * box.width + 40 && at.offsetHeight <= 2 * box.height + 40;
          return (isOnly && (isUnseen || isFitting)) || (isUnseen && at.offsetHeight <= 120) ? 1 : 0;
        }
        if (isControl(at)) passed = at;
        else if (heard.includes(at)) rank = 2;
      }
      // Another tree's: its host was passed on the way.
      return 0;
    };
    const inView = ({ left, top, right, bottom }) => {
      const [x, y] = [Math.max(0, left), Math.max(0, top)];
      const [width, height] = [Math.min(view.innerWidth, right) - x, Math.min(view.innerHeight, bottom) - y];
      return width >= 1 && height >= 1 ? [{ x, y, width, height }] : [];
    };
    const piecesOf = node => [...node.getClientRects()].flatMap(inView);
    const at = (across, down) => ({ x, y, width, height }) => ({ x: x + width * across, y: y + height * down });
    const middles = () => piecesOf(this).map(at(0.5, 0.5));
    const words = () => {
      const found = [];
      const walker = page.createTreeWalker(this, 5, node => (node.nodeType === 1 && (isControl(node) || heard.includes(node)) ? 2 : 1));
      while (found.length < 20 && walker.nextNode()) {
        if (walker.currentNode.nodeType !== 3 || !walker.currentNode.data.trim()) continue;
        const range = page.createRange();
        range.selectNodeContents(walker.currentNode);
        found.push(...piecesOf(range).map(at(0.5, 0.5)));
      }
      return found;
    };
    const steps = [0.5, 0.1, 0.9, 0.3, 0.7];
    const spread = () => piecesOf(this).slice(0, 4).flatMap(piece => steps.flatMap(down => steps.map(across => at(across, down)(piece))));
    const labels = () => [...(this.labels || [])].flatMap(piecesOf).map(at(0.5, 0.5));
    const role = this.getAttribute('role');
    const holdsOwnKind = this.querySelector(role ? '[role="' + CSS.escape(role) + '"]' : this.localName) !== null;
    let best = null;
    for (const places of holdsOwnKind ? [words, middles, spread, labels] : [middles, words, spread, labels]) {
      for (const { x, y } of places()) {
        const hit = top(x, y);
        const rank = rankOf(hit);
        if (!best || rank > best.rank) {
          best = { x, y, left: box.left, top: box.top, width: box.width, height: box.height, rank, isInner: this.contains(hit) && hit !== this, isFramed: view !== view.parent };
          if (rank === 0 && !(hit && hit.contains(this))) best.over = String((hit && (hit.getAttribute('aria-label') || hit.innerText)) || '').trim().replace(/\\s+/g, ' ').slice(0, 60);
        }
        if (rank === OWN) break;
      }
      if (best && best.rank === OWN) break;
    }
    const { rank } = best || {};
    this.isPress = rank > 0 ? hit => rankOf(hit) >= rank : null;
    return best || { rank: -1 };
  }`,
} as const;

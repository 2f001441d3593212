// biome-ignore-all lint/performance/useDomNodeTextContent: what is hidden in a text is not read.
/** What an element is, what it says, and what a press on it would set off. */
import type { makeAnswering } from './answering.ts';
import type { Controls, PageElement } from './controls.ts';
import type { Agreed, Bears, Memory } from './memory.ts';
import type { Aim } from './pressing.ts';
import type { makeReading } from './reading.ts';

export function makeInspecting(
  { CONTROLS, own, pressed, focused }: Controls,
  { BOXES, leadsTo, newReading }: ReturnType<typeof makeReading>,
  memory: Memory,
  { agreedBy }: ReturnType<typeof makeAnswering>,
  price: string,
) {
  const PRICE = new RegExp(price, 'iu');
  const PRICE_ALONE = new RegExp(`^[^\\p{L}\\p{N}]*${price}[^\\p{L}\\p{N}]*$`, 'iu');
  const PERSONAL =
    /e-?mail|\btel\b|phone|mobile|(?:given|family|first|last|full|user)[-_ ]?name|address|street|postal|zip|birth|bday|passport|ssn|password|姓名|电话|手机|邮箱|地址|身份证/;
  const PAYMENT = /\bcc-|card[-_ ]?(?:number|no)|cvv|cvc|iban|account[-_ ]?number|卡号|银行/;
  const VOUCHER = /voucher|coupon|(?:promo|gift|discount)[-_ ]?code|优惠[码券]|折扣码/;
  /** A page's search has nothing to do with what stands below it. */
  const FILLED_IN =
    'input:not([type=hidden],[type=search]),select,textarea,[contenteditable=""],[contenteditable=true]';
  /** As a whole: a "Search engineer" is a job. */
  const FILTERS =
    /^\W*(?:(?:(?:all|more) )?filters?|(?:filter|sort|refine|narrow)(?: (?:by|results|your search))?|search|(?:\w+ )?(?:settings|options)|display|view|theme|resolution|price(?: range)?|range|dates?|sizes?|colou?rs?|brands?)\W*(?:\(\d+\)\W*)?$|筛选|排序|设置|价格/i;
  const TITLES = 'h1,h2,h3,h4,h5,h6,[role=heading]';
  const MENUS = '[aria-haspopup=true],[aria-haspopup=menu],[aria-haspopup=listbox],[data-bs-toggle=dropdown]';
  const EDITABLE = '[contenteditable=""],[contenteditable=true]';

  const oneLine = (text: unknown, max: number) =>
    String(text ?? '')
      .trim()
      .replace(/\s+/g, ' ')
      .slice(0, max);
  const said = (element: Element, name: string) => element.getAttribute(name) ?? '';

  const about = (field: PageElement) =>
    [field.type, field.name, field.id, field.autocomplete, field.placeholder, field.getAttribute('aria-label')]
      .join(' ')
      .toLowerCase();
  const labelsOf = (field: PageElement) => [...(field.labels ?? [])].map(label => label.innerText).join(' ');
  /** The nearest first. What a box lies over doesn't belong to it. */
  function* partsAround(element: PageElement) {
    for (let part = own(element).parentElement; part; part = own(part).parentElement) {
      yield own(part);
      if (part.matches(BOXES)) return;
    }
  }
  /** Between the two. */
  function hasTicksAlone(title: Node, element: PageElement): boolean {
    const between = new Range();
    between.setStartAfter(title);
    between.setEndBefore(element);
    const part = between.cloneContents();
    if (part.querySelector('input:not([type=checkbox],[type=radio],[type=range]),select,textarea')) return false;
    for (const one of part.querySelectorAll('label,button')) one.remove();
    return !/\p{L}/u.test(part.textContent ?? '');
  }
  /** The fields beside it hold nothing of one's own, as filters do, or it stands behind that of a voucher. */
  function isSetting(element: PageElement): boolean {
    const called = (field: PageElement) => `${about(field)} ${labelsOf(field).toLowerCase()}`;
    const isOwn = (field: PageElement) =>
      field.matches(`textarea,[type=file],${EDITABLE}`) ||
      /\bname\b/.test(called(field)) ||
      PERSONAL.test(called(field));
    const isBefore = (one: Node, other: Node = element) =>
      one.compareDocumentPosition(other) === Node.DOCUMENT_POSITION_FOLLOWING;
    for (const part of partsAround(element)) {
      const fields = [...part.querySelectorAll<PageElement>(FILLED_IN)];
      const last = fields.findLast(one => isBefore(one));
      const titles = [...part.querySelectorAll<HTMLElement>(TITLES)].filter(one => isBefore(one));
      if (last) {
        // Below the title of a job, a loan or a holiday it asks for that. Below "Category" stand ticks, and nothing else.
        const title = titles.at(-1);
        const isFilter =
          !title ||
          (isBefore(title, last) && (titles.some(one => FILTERS.test(one.innerText)) || hasTicksAlone(title, element)));
        return VOUCHER.test(called(last)) || (isFilter && !fields.some(isOwn));
      }
      // What stands beyond its title belongs to something else.
      if (titles.length > 0) break;
    }
    return false;
  }
  /** A part with more text tells of other things, too. */
  const MUCH = 2000;
  /** What stands around it, and the part in which one reads what it answers: its box, or the nearest that asks or has a title. */
  function textsAround(element: PageElement) {
    let [text, asks, isFound]: [string, PageElement | null, boolean] = ['', null, false];
    for (const part of partsAround(element)) {
      const said = part.innerText || '';
      if (said.length > MUCH) break;
      text = said;
      if (!isFound || part.closest(BOXES)) asks = part;
      isFound ||= /[?？]/.test(said) || part.querySelector(TITLES) !== null;
    }
    return { text, asks };
  }
  const onControls = (part: PageElement) =>
    [...part.querySelectorAll<HTMLElement>('a,button,label')].map(one => one.innerText).join('\n');
  /** "Request Comfort": what follows its verb begins a line there, or stands in one with a price. */
  function isNamedIn(offer: string, words: string): boolean {
    const [, name] = /^\S+ (\S+)/.exec(oneLine(words, 120).toLowerCase()) ?? [];
    const isOffer = (line: string) => {
      const said = line
        .toLowerCase()
        .split(/[^\p{L}\p{N}]+/u)
        .filter(Boolean);
      return said[0] === name || (PRICE.test(line) && said.includes(name!));
    };
    return (
      name !== undefined && offer.split('\n').some(line => oneLine(line, 300) !== oneLine(words, 300) && isOffer(line))
    );
  }
  function toldAbove(element: PageElement): string {
    const reading = newReading();
    return reading.above(reading.of(element)).join('\n');
  }

  // "forgot-password-email" is none of its words.
  const hintOf = (field: PageElement) =>
    ['aria-label', 'placeholder', 'title', ...(field.type === 'email' ? [] : ['name', 'id'])]
      .map(name => said(field, name))
      .filter(Boolean)
      .join(' ')
      .replace(/[-_]+/g, ' ')
      .slice(0, 200);
  const isFilled = (field: PageElement) =>
    Boolean(((field.isContentEditable ? field.innerText : field.value) ?? '').trim());
  /** What the one field beside it is called, where something is written in it, and only a script would send that. */
  function writtenBeside(element: PageElement): string {
    let part = (element.form ?? element.closest('form')) ? null : element.parentElement;
    for (let steps = 0; part && steps < 3; steps++, part = part.parentElement) {
      const written = part.querySelectorAll<PageElement>(`textarea,input:not([type]),input[type=text],${EDITABLE}`);
      // An address beside a message only tells whose that is.
      const fields = written.length > 0 ? written : part.querySelectorAll<PageElement>('input[type=email]');
      const [field] = fields;
      if (field) return fields.length === 1 && isFilled(own(field)) ? `${said(field, 'type')} ${hintOf(field)}` : '';
    }
    return '';
  }

  function formOf(element: PageElement) {
    const around = element.form ?? element.closest('form');
    const form = around && own(around);
    const fields = form ? ([...form.elements] as PageElement[]) : [];
    const isSearch = (field: PageElement) =>
      field.type === 'search' || /combobox|searchbox/.test(said(field, 'role')) || field.name === 'q';
    const isShown = (field: PageElement) =>
      !/^(?:fieldset|button)$/.test(field.localName) &&
      !/^(?:hidden|submit|reset|button|image)$/.test(field.type ?? '');
    const told = fields.filter(field => isShown(field) && !isSearch(field));
    const submits = fields.find(one => /^(?:submit|image)$/.test(one.type ?? ''));
    return {
      inForm: form !== null,
      personal: told.some(field => PERSONAL.test(about(field))),
      payment: told.some(field => PAYMENT.test(about(field))),
      posting: told.some(field => field.localName === 'textarea') || Boolean(form?.querySelector(EDITABLE)),
      submits: oneLine(
        submits && (submits.innerText || submits.value || said(submits, 'aria-label') || submits.alt),
        120,
      ),
    };
  }

  /** Where only a script opens the chooser, its field lies in or beside what is pressed, unseen. */
  function opensFiles(element: PageElement): boolean {
    const isAround = element.querySelector('input[type=file]') !== null;
    const part = isAround ? element : (element.parentElement ?? element);
    if (!part.querySelector('input[type=file]')) return false;
    const near = [...part.querySelectorAll<PageElement>(CONTROLS)];
    const isShown = (one: PageElement) => one.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    const isUnseen = (one: PageElement) =>
      one.type === 'file' && (one.offsetWidth < 3 || one.offsetHeight < 3 || !isShown(one));
    const others = near.filter(one => one !== element && !isUnseen(one));
    return near.some(isUnseen) && others.length <= (isAround ? 1 : 0);
  }

  /** What only those hear who can't see it, and, where nothing is written, what pictures show. */
  function toldOf(element: PageElement, isWritten: boolean): string {
    const root = element.getRootNode() as Partial<Document>;
    const isOwn = (one: Element) => {
      const control = one.closest(CONTROLS);
      return control === null || control === element || control.contains(element);
    };
    const toldBy = (one: Element) => [
      ...['aria-label', 'alt', 'title'].map(name => said(one, name)),
      one.localName === 'title' ? one.textContent : '',
    ];
    const inner = () => [element, ...element.querySelectorAll('[aria-label],[alt],[title],title')].slice(0, 50);
    const all = [
      ...said(element, 'aria-labelledby')
        .split(/\s+/)
        .map(id => id && root.getElementById?.(id)?.textContent),
      said(element, 'aria-label'),
      ...(isWritten ? [] : inner().filter(isOwn).flatMap(toldBy)),
    ];
    return oneLine(all.filter(Boolean).join(' '), 200);
  }

  return {
    /** `agreed`, `bears` and `readAt`: as `memory.compare` takes them. */
    inspect(start: Aim, isFocused: boolean, isLying: boolean, agreed: Agreed, bears?: Bears | null, readAt?: Element) {
      let element = isFocused ? focused() : pressed(start);
      if (!element?.getAttribute) return null;
      const isItself = isFocused || isLying || !start.getAttribute;
      const compared = memory.compare(isItself ? element : start, agreed, bears, readAt);
      const { isStill, isSame, moved, isOffer, before, now } = compared;
      // For a press that comes right after this look.
      if (!isFocused) start.isSame = isStill;
      // Where nothing is a control by its kind, a script listens around it, as far as the pointer is a hand.
      for (let outer = element.parentElement; isLying && outer && !element.matches(CONTROLS); ) {
        if (outer.offsetHeight > 64 || getComputedStyle(outer).cursor !== 'pointer') break;
        element = outer;
        outer = element.parentElement;
      }
      const one = element;
      const tag = one.localName;
      const type = tag === 'input' || tag === 'button' ? one.type! : said(one, 'type');
      const role = said(one, 'role');
      const isButton = tag === 'button' || (tag === 'input' && /^(?:submit|reset|button|image)$/.test(type));
      const isText =
        (tag === 'input' && !isButton && !/^(?:checkbox|radio|file|range|color|hidden)$/.test(type)) ||
        tag === 'textarea' ||
        one.isContentEditable;
      // What stands on a control within it is that one's.
      const ownWords = () =>
        [...one.querySelectorAll<HTMLElement>(CONTROLS)]
          .slice(0, 50)
          .reduce((text, inner) => text.replace(inner.innerText || ' ', ' '), one.innerText || '');
      const words =
        (isButton ? one.innerText || one.value : isText || tag === 'select' ? labelsOf(one) : ownWords()) ?? '';
      const shown = oneLine(words || said(one, 'aria-label') || said(one, 'alt'), 120);
      const { text, asks } = isText ? { text: '', asks: null } : textsAround(one);
      const offer = PRICE.test(text) ? text : '';
      const isPress = (isButton || !('form' in one)) && /^(?:button|link|menuitem)?$/.test(role) && !leadsTo(one);
      const isSubmit = Boolean(one.form) && (type === 'submit' || type === 'image') && isButton;
      return {
        ...formOf(one),
        tag,
        type,
        role,
        autocomplete: said(one, 'autocomplete'),
        leadsTo: leadsTo(one),
        isSetting: /\bapply\b/i.test(shown) && isSetting(one),
        isPriced: offer !== '',
        isNamed: isNamedIn(offer, words),
        asked: isPress && asks ? agreedBy(shown, asks.innerText, onControls(asks)) : '',
        above: !isText && PRICE_ALONE.test(words) ? toldAbove(one) : '',
        isChoice: type === 'radio' || /^(?:tab|radio)$/.test(role),
        isSubmit,
        // "Send" and the arrow beside it may lie in one that does what "Send" does.
        opensMenu: one.matches(MENUS) && !isSubmit && !one.querySelector(CONTROLS),
        isFile: (tag === 'input' && type === 'file') || (!isText && opensFiles(one)),
        download: tag === 'a' && one.hasAttribute('download'),
        editable: isText && !one.readOnly && !one.disabled,
        isSelect: tag === 'select',
        isInert: one.matches(':disabled'),
        disabled: Boolean(one.disabled) || said(one, 'aria-disabled') === 'true',
        words: shown,
        // A sign, such as "➤", says less than its title.
        told: toldOf(one, (words.match(/\p{L}/gu)?.length ?? 0) > 1),
        hint: hintOf(one),
        beside: isText ? '' : writtenBeside(one),
        pressable:
          isButton ||
          tag === 'summary' ||
          (tag === 'a' && one.hasAttribute('href')) ||
          (tag === 'input' && type === 'file') ||
          /^(?:button|link|menuitem)$/.test(role) ||
          // Others listen to keys as well, unless they are a part of the page.
          (!isText && !('form' in one) && !/^(?:html|body|i?frame)$/.test(tag) && words.trim().length <= 100),
        hasFocus: document.hasFocus(),
        isRich: one.isContentEditable,
        isFilled: isText && isFilled(one),
        isSame,
        moved,
        isOffer,
        before,
        now,
      };
    },
  };
}

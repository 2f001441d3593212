/** Each function runs in a page that lies beside the chat. What it needs is handed in, and nothing else is there. */
import type { sensitiveOfAttributes } from '../pictures/secureFields.ts';
import type { Read } from '../window/windowKeys.ts';

/** What makes the application ask: a press, a new page, Tab, or another element that has the focus. */
export type Cause = { x: number; y: number } | 'loaded' | 'tab' | 'focused';

export function takesText(element: Element): boolean {
  if (element.localName === 'input')
    return !/^(?:button|checkbox|color|file|hidden|image|radio|reset|submit)$/.test((element as HTMLInputElement).type);
  const isField = element.matches('select, textarea, iframe, object, embed, canvas, video, audio');
  return isField || (element as HTMLElement).isContentEditable;
}

/** Asked in another site's frame, as long as that has the focus. */
export function canBeWrittenIn(takes: typeof takesText): boolean {
  const holdsField = (root: Document | ShadowRoot): boolean =>
    [...root.querySelectorAll('*')].some(
      one =>
        (takes(one) && one.checkVisibility({ visibilityProperty: true })) ||
        (one.shadowRoot !== null && holdsField(one.shadowRoot)),
    );
  const hasFocus = document.activeElement?.matches('body, html') === false;
  return document.readyState === 'loading' || hasFocus || holdsField(document);
}

/** In a world of its own. */
export function makePageUse(sensitiveOf: typeof sensitiveOfAttributes, takes: typeof takesText) {
  const PRESSED = 'a, button, input, li, [role], [tabindex]';
  /** They lead by letters to what they hold. */
  const ROLES =
    /^(?:application|combobox|grid|gridcell|listbox|menu|menuitem|option|searchbox|spinbutton|textbox|tree|treegrid|treeitem)$/;
  /** What comes in the place of a field that has gone may take the focus by then. */
  const SETTLES_MS = 1_000;
  /** Without a key, after the name of an account was sent. */
  const ASKS_AT_ONCE_MS = 1_500;
  const ANSWERS_MS = 5_000;
  const isField = (element: Element): element is HTMLInputElement => element.localName === 'input';
  /** What lies in it, if that is a part of the page. */
  const within = (element: Element): Document | ShadowRoot | null =>
    element.shadowRoot ?? (element.localName === 'iframe' ? (element as HTMLIFrameElement).contentDocument : null);
  /** The frame that has the focus, as long as the application sees nothing in it that can be written in. */
  let idle: Element | null = null;
  /** The frame in which something could be, just now: the next field may come there. */
  let used: Element | null = null;
  let isWaiting = false;
  function focusedNow(isInFrames = false) {
    let element = document.activeElement;
    for (let inner = element; inner; element = inner ?? element) {
      inner = (isInFrames || inner.shadowRoot ? within(inner)?.activeElement : null) ?? null;
    }
    return element && element === idle ? document.body : element;
  }

  /** After “Show password” nothing else tells of it. */
  const secrets = new WeakSet<Element>();
  function isForSecret(field: HTMLInputElement) {
    const { type, name, id } = field;
    const [autocomplete = '', role = ''] = ['autocomplete', 'role'].map(one => field.getAttribute(one) ?? '');
    // Such as "123456". A voucher has a code, too.
    const isOfDigits = field.matches('[inputmode="numeric"], [type="tel"], [type="number"], [maxlength]');
    const isNamed = [name, id].some(
      // Once it is shown, a password is a text like any other.
      own => /passw|pwd|^otp/i.test(own) || (isOfDigits && /^(?:code|pin)$/i.test(own)),
    );
    if (isNamed || /username/i.test(autocomplete) || sensitiveOf({ type, autocomplete, role }) !== null)
      secrets.add(field);
    return secrets.has(field);
  }
  /** Of other sites' frames nothing but their address is known here. */
  const signsIn = (frame: Element) =>
    frame !== idle && /login|sign-?in|oauth|\/auth\/|authorize|checkout|payment/i.test(frame.getAttribute('src') ?? '');
  function isShown(field: Element) {
    const { left, top, width, height } = field.getBoundingClientRect();
    const there = (field.getRootNode() as Document | ShadowRoot).elementsFromPoint(left + width / 2, top + height / 2);
    return there.includes(field);
  }
  const isDrawn = (field: Element) => field.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  // Many pages hold a sign-in that waits out of sight.
  function drawnIn(root: Document | ShadowRoot, isWanted: (one: Element) => boolean): Element[] {
    const all = [...root.querySelectorAll('*')];
    const inner = all.map(within).filter(one => one !== null);
    return [...all.filter(one => isWanted(one) && isDrawn(one)), ...inner.flatMap(one => drawnIn(one, isWanted))];
  }
  const secretsIn = (root: Document | ShadowRoot) =>
    drawnIn(root, one => (one.localName === 'iframe' ? signsIn(one) : isField(one) && isForSecret(one)));
  /** Whether the page shows a field for what goes to nobody else, such as a password, a code or a card's number. */
  const showsSecret = () => secretsIn(document).some(isShown);
  const around = (part: Element) => part.parentElement ?? (part.getRootNode() as ShadowRoot).host ?? null;
  /** Beside the field of a password: they send nothing. */
  const HELPS = /^\s*(?:show|hide|view|forgot|lost|reset|clear|need help)|显示|隐藏|忘记/i;
  function sends(part: Element): boolean {
    const { form, type } = part as HTMLButtonElement;
    const isButton = /^(?:submit|image)$/.test(type) || (!form && type === 'button') || part.role === 'button';
    // What only shows a password has a picture, or says so.
    return isButton && (isField(part) || (part.textContent.trim() !== '' && !HELPS.test(part.textContent)));
  }
  /** Its form, or where there is none the nearest part that also holds the button that sends it. */
  function groupOf(secret: Element): Element {
    const form = secret.closest('form');
    // A frame holds its own button.
    if (form || secret.localName === 'iframe') return form ?? secret;
    let part = around(secret);
    while (part && !isNowhere(part) && ![...part.querySelectorAll('*')].some(sends)) part = around(part);
    return isNowhere(part) ? secret : part!;
  }
  function holds(group: Element, place: Element | null): boolean {
    return place !== null && (group === place || holds(group, around(place)));
  }
  /** Whoever has pressed there or writes there signs in. Many pages show a sign-in that nobody uses. */
  const isBySecret = (place: Element | null) =>
    secretsIn(document).some(one => isShown(one) && holds(groupOf(one), place));
  function hasCaretBySecret() {
    const caret = focusedNow(true);
    return caret !== null && /^(?:input|iframe)$/.test(caret.localName) && isBySecret(caret);
  }
  /** Whether somebody has begun a text there. What only has a line, as a search does, is soon written anew. */
  function holdsWords(): boolean {
    const caret = focusedNow(true) as HTMLTextAreaElement | null;
    if (caret?.isContentEditable) return caret.textContent.trim() !== '';
    return caret?.localName === 'textarea' && caret.name !== 'q' && caret.value.trim() !== '';
  }

  /** What the page said when the name of an account was sent. It may ask for a password next, which some write before. */
  let said: Set<string> | null = null;
  let writtenAt = 0;
  const wordsOf = ({ childNodes }: Element) =>
    Array.from(childNodes, one => (one.nodeType === Node.TEXT_NODE ? one.textContent : ''))
      .join('')
      .trim();
  const wordsNow = () => drawnIn(document, one => wordsOf(one) !== '').map(wordsOf);
  function isForAccount(field: Element) {
    const told = ['type', 'name', 'id', 'autocomplete'].map(name => field.getAttribute(name)).join(' ');
    const isNamed = /user|login|mail|phone|mobile|\btel\b|account|ident/i.test(told);
    return isNamed && isField(field) && takes(field) && field.value !== '';
  }
  /** `by`: the field itself, or a button. */
  function noteSent(by: EventTarget | null | undefined) {
    const isSent = (field: Element) => field === by || holds(groupOf(field), by as Element);
    said = by && !showsSecret() && drawnIn(document, isForAccount).some(isSent) ? new Set(wordsNow()) : null;
    writtenAt = performance.now();
  }
  function noteKey({ key }: KeyboardEvent) {
    if (key === 'Enter') noteSent(focusedNow(true));
    else writtenAt = performance.now();
  }
  /** Until the page has said more, or nobody writes any longer. */
  async function hearAnswer({ signal }: AbortController) {
    // "Loading…" is none.
    const isHeard = () => wordsNow().some(words => !said?.has(words) && !/(?:…|\.{3})$/.test(words));
    const isLate = () => performance.now() - writtenAt > (isHeard() ? ASKS_AT_ONCE_MS : ANSWERS_MS);
    while (said && !signal.aborted && !isLate()) await pause(200);
    if (!signal.aborted) said = null;
  }

  let last: Element | null = null;
  /** The fields for secrets that were in sight when something was pressed last, and that nobody was using. */
  let passed: Element[] | null = null;
  /** What lies over the page and has something to press, such as a menu. */
  const layersNow = () =>
    drawnIn(
      document,
      one => /absolute|fixed/.test(getComputedStyle(one).position) && one.querySelector(PRESSED) !== null,
    );
  let layers: Element[] = [];
  let opened: Element[] = [];
  /** Whether a press has opened something that may close once the page loses the keys. */
  function hasOpened() {
    opened = layersNow().filter(one => !layers.includes(one));
    return opened.length > 0;
  }
  // The press itself may bring up more, or only do away with what lies over the page.
  function pass(event: Event) {
    // In a menu more than one may be chosen.
    layers = layersNow().filter(one => !opened.includes(one));
    noteSent(event.composedPath().find(one => one instanceof Element && sends(one)));
    passed = hasCaretBySecret() ? [] : secretsIn(document).filter(isShown);
    // It may have an address for signing in, which counts again once they have left it.
    if (idle) passed.push(idle);
  }
  /** Many pages have a sign-in above what they are about. */
  function isInHead(secret: Element): boolean {
    const { host } = secret.getRootNode() as ShadowRoot;
    if (host) return isInHead(host);
    const isNext = (one: Element) => (secret.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
    return (
      secret.closest('header, nav, [role="banner"]') !== null ||
      [...secret.ownerDocument.querySelectorAll('h1, main, [role="main"]')].some(one => isNext(one) && isDrawn(one))
    );
  }
  /** Whoever comes to a sign-in, or brings one up, writes there next. Some give it the caret later, or never. */
  const hasSecretCome = () =>
    secretsIn(document).some(one => isShown(one) && !(passed ? passed.includes(one) : isInHead(one)));
  let waiting: AbortController | undefined;
  /** What they did there when it was asked last. */
  let doing: 'reading' | 'signing in' | 'using it' = 'reading';
  /** They go on by keys, and the page leads them from one element to the next. */
  let isByKeys = false;
  const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));
  const isNowhere = (element: Element | null) => !element || element.matches('body, html');

  /** It waits for an answer, or still asks for a password. */
  function leadsOn(field: Element | null) {
    if (doing === 'signing in' && showsSecret()) return true;
    // The button that was pressed in a sign-in has gone with it.
    if (!field || isNowhere(field)) return doing !== 'signing in';
    // It shows itself what comes next.
    if (field.localName === 'iframe') return false;
    return !said && field.isConnected && field.matches(':disabled');
  }

  /** Until something else has the focus, or a page that is only read brings up a sign-in. */
  async function change({ signal }: AbortController) {
    const isRead = doing === 'reading';
    if (focusedNow() === last || !isRead) {
      await new Promise<void>(resolve => {
        // Out of sight nobody writes there.
        const isOld = () => {
          if (document.hidden) return true;
          if (!isRead && isNowhere(focusedNow())) return leadsOn(last);
          return focusedNow() === last && !(isRead && hasSecretCome());
        };
        const look = () => void (isOld() || resolve());
        const looks = setInterval(look, 200);
        signal.addEventListener('abort', () => {
          clearInterval(looks);
          resolve();
        });
        // A frame takes the focus without a word, and so does any field while the page hasn't the keys.
        for (const type of ['focusin', 'blur']) addEventListener(type, look, { capture: true, signal });
      });
    }
    // By then something else was pressed.
    if (signal.aborted) return;
    isByKeys ||= !isRead;
    if (isRead || !isNowhere(focusedNow())) return;
    // After a sign-in that has failed the password is written anew.
    if (doing === 'signing in') passed = [];
    await pause(SETTLES_MS);
  }

  /** Answers null where the keys are the page's own. */
  async function readingAfter(cause: Cause): Promise<Read | null> {
    // Nobody waits for the answer to the last one any more.
    waiting?.abort();
    const asked = (waiting = new AbortController());
    // Once for each page, and never in a frame.
    if (cause === 'loaded') {
      addEventListener('pointerdown', pass, true);
      addEventListener('keydown', noteKey, true);
    }
    const elementThere = () => (typeof cause === 'object' ? document.elementFromPoint(cause.x, cause.y) : null);
    const pressed = elementThere();
    isWaiting = cause === 'focused';
    if (cause !== 'focused') {
      isByKeys = cause === 'tab';
      idle = null;
    }
    // What a press brings up may be a field, and Tab leads on only now.
    if (typeof cause === 'object' || cause === 'tab') await pause(50);
    if (cause === 'focused') await change(asked);
    const there = elementThere();
    await hearAnswer(asked);
    if (asked.signal.aborted) return null;
    asked.abort();
    last = focusedNow();
    // After “Show password” it would stand in the message.
    const signsInNow = hasSecretCome() || isBySecret(last) || isBySecret(pressed);
    const read = signsInNow ? null : readingOf(cause, pressed, there);
    doing = read ? 'reading' : signsInNow ? 'signing in' : 'using it';
    if (read) used = null;
    return read;
  }

  function readingOf(cause: Cause, pressed: Element | null, there: Element | null): Read | null {
    const focused = last;
    const role = focused?.getAttribute('role') ?? '';
    if (focused && (takes(focused) || ROLES.test(role))) return null;
    // Nobody sees into a part that is closed.
    if (focused?.localName.includes('-') && !focused.shadowRoot) return null;
    const isPressed = !isNowhere(focused) && (focused as HTMLElement).tabIndex >= 0;
    // A page that goes on in place may only say where by the focus, such as on its heading.
    if (isByKeys && isPressed) return null;
    let at = focused ?? document.body;
    let isHeld = false;
    // Nothing there is in use as it comes, nor once its field has gone.
    let isText = isNowhere(focused) && (cause === 'loaded' || (cause === 'focused' && doing !== 'reading'));
    if (typeof cause === 'object') {
      at = there ?? at;
      isHeld = isPressed && focused!.contains(at);
      const { cursor, userSelect } = getComputedStyle(at);
      const isDrawn = userSelect === 'none' && cursor !== 'pointer';
      if ((at !== idle && !isField(at) && takes(at)) || (isDrawn && !isHeld)) return null;
      isText = isNowhere(focused) && cursor !== 'pointer' && at === pressed && at !== idle;
    }
    const plays = [...document.querySelectorAll<HTMLMediaElement>('video, audio')].some(one => one.currentTime > 0);
    const scrolls = (box: Element) => {
      const isRoot = box === document.scrollingElement;
      return (isRoot || /auto|scroll/.test(getComputedStyle(box).overflowY)) && box.scrollHeight > box.clientHeight;
    };
    const boxes: Element[] = [document.scrollingElement ?? document.body];
    for (let box: Element | null = at; box; box = box.parentElement) boxes.push(box);
    return {
      // Whether a frame scrolls isn't seen from here.
      usesBlanks: plays || idle !== null || (!isPressed && boxes.some(scrolls)),
      // A choice sends its form by Enter, and what the press has brought up is another button.
      isPressed: isHeld && !focused?.matches('input:is([type="checkbox"], [type="radio"])'),
      usesDelete: !isText,
    };
  }

  /** The application looks into the frame that has the focus. */
  function seeFrame(isWrittenIn: boolean) {
    idle = null;
    const frame = focusedNow();
    if (frame?.localName !== 'iframe') return;
    if (isWrittenIn) used = frame;
    else if (isWaiting || used !== frame) idle = frame;
  }

  return { readingAfter, showsSecret, hasOpened, hasCaretBySecret, holdsWords, seeFrame };
}

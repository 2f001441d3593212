// biome-ignore-all lint/performance/useDomNodeTextContent: what is hidden in a text is not read.
/** What stands in a page, as somebody reads it who wants to tell its elements from each other. */
import type { Comparing, Near, Place, Standing } from './comparing.ts';
import type { Controls, PageElement } from './controls.ts';

/** An element with its texts and all that it holds. */
interface Read {
  parts: (string | Seen)[];
  /** What is written there, and not shown right now. */
  unseen: string[];
  isButton: boolean;
  /** Of a title, as 2 of `h2`; else 0. */
  rank: number;
  /** It tells how things stand, whatever it says. */
  isAside: boolean;
  leadsTo: string;
  label: string;
  hint: string;
  /** Of fields alone: what they are called by the page itself, and what they hold. */
  name?: string;
  value?: string;
}
export interface Seen {
  node: PageElement;
  outer?: Seen | null;
  first?: Read;
  /** With what the assistant's own work has changed since. */
  latest?: Read;
  place?: Place;
  standing?: Standing | undefined;
}

interface Around {
  above: string[];
  /** Of those what stands below its last title, with that. */
  close: string[];
  below: string[];
  /** What stands above its titles, under no other one. */
  open: string[];
  titles: string[];
  /** The title of what it stands on, as on the picture of a hotel. */
  heads: string[];
}
interface Gathering {
  most: number;
  look?: (seen: Seen) => Read;
  /** Texts that stand on no button, and don't only tell how things stand. */
  isFree?: boolean;
  /** What is written, and no names that only some hear. */
  isWritten?: boolean;
  isBack?: boolean;
  /** Without links. */
  isOwn?: boolean;
}

export type Reading = ReturnType<ReturnType<typeof makeReading>['newReading']>;

export function makeReading({ own, isDrawn }: Controls, { letters, telling, naming }: Comparing, price: string) {
  const PRESSES = /^(?:button|submit|reset|image)$/;
  const BUTTONS = 'summary,[role=button],[role=tab],[role=option],[role=menuitem],[role=switch]';
  /** They tell something without any attribute, too. */
  const NAMED = /^(?:input|select|textarea|button|summary|svg)$/;
  const FIELDS = [
    'input,select,textarea,[role=combobox],[role=textbox],[aria-haspopup=listbox]',
    '[contenteditable=""],[contenteditable=true],[contenteditable=plaintext-only]',
  ].join();
  const ROWS = 'li,tr,[role=row],[role=listitem]';
  const BARS = 'header,nav,[role=banner],[role=navigation]';
  const INLINE = /^(?:a|b|em|i|label|mark|small|span|strong|time|u)$/;
  const ASIDE = /^(?:status|log|marquee|timer)$/;
  /** As many texts as are read of a row, and on each side of an element. */
  const ROW = 20;
  const NEAR = 40;
  /** Whoever has read more than that above a button, or anything below its title, reads no further. */
  const ENOUGH = 2;
  /** Those above a button that may tell what it does: a title, and a line below it. */
  const LINES = 2;
  /** Of the rows of a list: two people there may be called alike. */
  const MOST = 0.75;
  const MUCH = 300;
  const PRICE = new RegExp(price, 'iu');
  /** At the end of texts: the cents may stand in one of their own, as in "38|99" or "38|,|99". */
  const AMOUNT = /(?<=^|\|)\d[\d\s.,]*\|(?:[.,]\|)?[.,]?\d\d$/;
  /** It may stand in another column than the button. */
  const TOTALS = new RegExp(
    `(?:(?<!\\p{L})(?:(?:sub)?total\\p{L}*|gesamt\\p{L}*|summ?[ae]|to pay|amount due|razem|toplam|итого)(?!\\p{L})|[合总總][计計额額]|[应應實实]付|합계).{0,40}?${price}`,
    'giu',
  );
  const LETTER = /subscribe|订阅/i;
  const ALL =
    /^(?:see|show|view|read|browse) all\b|^all (?:reviews|comments|photos|results|products)$|^(?:查看|显示)(?:全部|所有)|^(?:全部|所有)(?:评论|评价|商品|照片)$/i;
  /** Of a box that lies over the page and has a title, whatever it tells by now. */
  const CLOSES = /^\P{L}*(?:close(?: (?:dialog|window|box|panel|details))?|关闭)\P{L}*$/iu;
  /** They do so right below that title. Elsewhere they take something out of the box. */
  const HIDES = /^\P{L}*(?:[x×✕✖]|(?:dismiss|hide)(?: (?:dialog|window|box|panel|details))?|收起)\P{L}*$/iu;
  const BOXES = 'dialog,[role=dialog],[role=alertdialog],[popover]';
  const COUNT = /^\d[\d.,]*[km]?$/i;
  /** Stands for a picture without words. */
  const SIGN = '▪';
  const BID = /\bbid\b|出价|竞价/i;
  /** What others give is nothing to whoever buys at a price of their own. */
  const OTHERS_BID = new RegExp(`(?:\\bbids?\\b|出价|竞价)[^\\p{L}\\p{N}]{0,9}?${price}`, 'giu');
  /** Its sum is one's own, and doesn't follow the others. */
  const OWN_BID = /\b(?:leave|set|max(?:imum)?|absentee|auto|proxy)\b.*\bbid\b/i;
  const SUM = /^\D{0,4}\d[\d.,\s]*\D{0,4}$/;
  const tidy = (text: unknown) =>
    String(text || '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, 300);

  /** The address of another page, where a press on a link does nothing but go there. */
  function leadsTo(node: Element): string {
    if (node.localName !== 'a' || node.matches('[role],[onclick],[data-method],[data-turbo-method]')) return '';
    const { protocol, href } = node as HTMLAnchorElement;
    const isElsewhere = /^https?:$/.test(protocol) && href.split('#')[0] !== node.ownerDocument.URL.split('#')[0];
    return isElsewhere ? href : '';
  }
  const isVisible = (node: Element) => node.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  /** Many signs are drawn by styles alone. What stands behind a number, as dots below the days of a calendar do, is none. */
  function hasSign(node: Element): boolean {
    const isSign = (one: Element) => {
      const before = new Range();
      before.setStart(node, 0);
      before.setEndBefore(one);
      const { backgroundImage, maskImage, position } = getComputedStyle(one);
      // What lies behind the whole button marks a day, or follows a press.
      const isBeside = /^(?:static|relative)$/.test(position) && one.getBoundingClientRect().width > 0;
      const isPicture = isBeside && `${backgroundImage}${maskImage}` !== 'nonenone';
      return !before.toString().trim() && (isPicture || /^"[^"]/.test(getComputedStyle(one, '::before').content));
    };
    return node.querySelector('svg,img') !== null || [...node.querySelectorAll('i:empty,span:empty')].some(isSign);
  }
  const isPageBar = (node: Element) =>
    node.matches(BARS) && !node.matches('section > *') && !node.closest('article,aside,form,dialog');
  /** It lies over the page, as boxes and cookie bars do: what goes on below has nothing to do with it. */
  const isLayer = ({ node }: Seen) => getComputedStyle(node).position === 'fixed' || node.matches(BOXES);
  function coversPage(seen: Seen): boolean {
    if (seen.node.matches(BOXES)) return true;
    if (!isLayer(seen)) return false;
    const { width, height } = seen.node.getBoundingClientRect();
    return width * height > (innerWidth * innerHeight) / 2;
  }
  function heldBy(field: PageElement): string {
    if (/^(?:checkbox|radio)$/.test(field.type ?? '')) return String(field.checked);
    const isPlain = /^(?:input|select|textarea)$/.test(field.localName);
    return String(isPlain ? field.value : field.innerText).slice(0, 1000);
  }
  function outerOf(node: Element): PageElement | null {
    try {
      const { parentElement, getRootNode, ownerDocument } = own(node);
      const found =
        parentElement ?? (getRootNode.call(node) as ShadowRoot).host ?? ownerDocument.defaultView!.frameElement;
      return found as PageElement | null;
    } catch {
      return null;
    }
  }

  /** Each element is read once somebody asks for it. */
  function newReading() {
    const at = Date.now();
    const all = new Map<Element, Seen>();
    function of(node: Element): Seen {
      let seen = all.get(node);
      if (!seen) all.set(node, (seen = { node: node as PageElement }));
      return seen;
    }
    function outer(seen: Seen): Seen | null {
      if (seen.outer === undefined) {
        const found = outerOf(seen.node);
        seen.outer = found && of(found);
      }
      return seen.outer;
    }
    function read(seen: Seen): Read {
      const node = own(seen.node);
      const { localName } = node;
      // Most elements of a page only hold others: reading it shouldn't take longer for them.
      const isBare = !node.hasAttributes() && !NAMED.test(localName);
      const said = (name: string) => (isBare ? '' : tidy(node.getAttribute(name)));
      const isField = !isBare && node.matches(FIELDS);
      const isPress = localName === 'button' || (isField && PRESSES.test(node.type ?? ''));
      const hints = [said('alt'), said('title'), localName === 'svg' && tidy(node.querySelector('title')?.textContent)];
      if (isField) hints.push(said('placeholder'), isPress && said('value'), said('name'));
      const found: Read = {
        parts: [],
        unseen: [],
        isButton: isPress || (!isBare && node.matches(BUTTONS)),
        rank:
          said('role') === 'heading' ? Number(said('aria-level')) || 2 : Number(/^h([1-6])$/.exec(localName)?.[1] ?? 0),
        isAside: /^(?:output|marquee)$/.test(localName) || ASIDE.test(said('role')),
        leadsTo: leadsTo(node),
        label: said('aria-label'),
        hint: hints.find(Boolean) || '',
      };
      if (isField) found.value = heldBy(node);
      if (isField && !isPress) found.name = said('name');
      if (isField && localName !== 'button') return found;
      // Players hide their buttons while nobody points there.
      if (found.isButton && !found.hint && !isVisible(node)) found.hint = tidy(node.textContent);
      let isShown: boolean | undefined;
      const add = (child: Node) => {
        if (child.nodeType === 3) {
          const text = tidy(child.nodeValue);
          if (!text) return;
          isShown ??= isVisible(node) || getComputedStyle(seen.node).display === 'contents';
          (isShown ? found.parts : found.unseen).push(text);
        }
        if (child.nodeType !== 1) return;
        const element = child as Element;
        if (/^(?:script|style|template|noscript|head|title)$/.test(element.localName)) return;
        const inner = of(element);
        inner.outer = seen;
        found.parts.push(inner);
      };
      node.shadowRoot?.childNodes.forEach(add);
      node.childNodes.forEach(add);
      const page = localName === 'iframe' ? (node as unknown as HTMLIFrameElement).contentDocument : null;
      if (page?.documentElement) add(page.documentElement);
      return found;
    }
    const first = (seen: Seen) => (seen.first ??= read(seen));
    const latest = (seen: Seen) => seen.latest ?? first(seen);
    function note(seen: Seen, as: 'first' | 'latest') {
      const found = read(seen);
      seen[as] = found;
      for (const part of found.parts) if (typeof part !== 'string') note(part, as);
    }
    function climb(seen: Seen | null, steps: number): Seen | null {
      let found = seen;
      for (let at = 0; at < steps && found; at++) found = outer(found);
      return found;
    }

    function gather(part: string | Seen, how: Gathering, into: string[] = []): string[] {
      if (into.length >= how.most) return into;
      if (typeof part === 'string') {
        into.push(part);
        return into;
      }
      const { label, hint, parts, isButton, isAside, leadsTo } = (how.look ?? first)(part);
      if (how.isFree && (isButton || isAside)) return into;
      if (how.isOwn && leadsTo) return into;
      const texts = how.isWritten || !(label || hint) ? parts : [label || hint, ...parts];
      for (let at = 0; at < texts.length && into.length < how.most; at++) {
        gather(texts[how.isBack ? texts.length - 1 - at : at]!, how, into);
      }
      return into;
    }
    function calledIn(seen: Seen, most = ROW): string[] {
      const { label, name, hint } = first(seen);
      // What stands in an empty field may be another example by now.
      if (label || name !== undefined) return [label || name!].filter(Boolean);
      const written = gather(seen, { isWritten: true, most });
      // A heart that is drawn, and how many have pressed it.
      if (COUNT.test(written.join('')) && hasSign(seen.node)) return [SIGN, ...written];
      // A sign says less than what it is called.
      const text = written.join(' ');
      // A time, a day or a price is its own name.
      const isFigure = /\p{N}/u.test(text) && !/[\p{So}\p{Co}]/u.test(text);
      const isNamed = letters(text) !== '' || (written.length > 0 && (!hint || isFigure));
      const told = isNamed ? written : gather(seen, { most });
      // "Quick add" on a picture is often seen under the pointer alone.
      return told.length > 0 ? told : unseenIn(seen).slice(0, most);
    }
    const freeOf = (row: Seen) => gather(row, { isFree: true, most: ROW });
    function textsOf(row: Seen): string[] {
      const texts = [...new Set([...freeOf(row), ...gather(row, { most: ROW })])];
      return [...texts.filter(telling), ...texts.filter(text => !telling(text))];
    }
    /** Texts by their places in a row. */
    function cellsOf(part: Seen, path = '', into = new Map<string, string>()): Map<string, string> {
      const { label, hint, parts } = first(part);
      for (const one of [label || hint, ...parts]) {
        if (into.size >= ROW) break;
        if (typeof one !== 'string') cellsOf(one, `${path} ${one.node.localName}`, into);
        else if (one) into.set(`${path} ${[...into.keys()].filter(key => key.startsWith(path)).length}`, one);
      }
      return into;
    }
    /** Those first that stand where the rows of a list differ, as its times or names do. */
    function textsInList(row: Seen): string[] {
      const rows = rowsLike(row).map(one => cellsOf(one));
      const isTelling = ([place, text]: [string, string]) => {
        const all = [text, ...rows.map(cells => cells.get(place) ?? '')].map(naming);
        return all[0] !== '' && new Set(all.filter(Boolean)).size >= all.length * MOST;
      };
      const telling = [...cellsOf(row)].filter(isTelling).map(([, text]) => text);
      return [...new Set([...telling, ...textsOf(row)])];
    }
    function unseenIn(part: Seen, into: string[] = []): string[] {
      const { unseen, parts } = first(part);
      into.push(...unseen);
      for (const inner of parts) if (typeof inner !== 'string' && into.length < ROW) unseenIn(inner, into);
      return into;
    }
    function rowsBeside(row: Seen): Seen[] {
      const list = outer(row);
      const parts = list ? first(list).parts : [];
      const place = parts.indexOf(row);
      return parts
        .slice(Math.max(0, place - ROW), place + ROW)
        .filter(one => typeof one !== 'string' && one !== row) as Seen[];
    }
    /** What only stands above or below the list is no row of it. */
    const rowsLike = (row: Seen) => rowsBeside(row).filter(({ node }) => node.localName === row.node.localName);
    /** The title that a part begins with. */
    function titleOf(part: string | Seen, look: typeof first): Seen | null {
      let at: string | Seen | undefined = part;
      while (at && typeof at !== 'string') {
        const { rank, parts } = look(at);
        if (rank > 0) return at;
        at = parts.find(one => gather(one, { look, most: 1 }).length > 0);
      }
      return null;
    }
    /**
     * What belongs to it, the nearest first: all above it that stands under the titles that it stands under itself, and what comes
     * below it, unless enough was told above.
     */
    function around(seen: Seen, part: Seen, how: Gathering = { look: latest, isFree: true, most: NEAR }): Around {
      const { look = first, most } = how;
      const { name, hint } = latest(seen);
      const above = name !== undefined && hint ? [hint] : [];
      const [below, titles, heads]: [string[], string[], string[]] = [[], [], []];
      let close = above;
      /** Of the last title above it, and what stands before that: under which one is not known yet. */
      let rank = 0;
      let open: string[] = [];
      /** What stands between that title and the element. */
      let told = 0;
      let isEnough = false;
      for (let at: Seen | null = seen; at && at !== part; at = outer(at)) {
        // The page may have written it anew since.
        const isThere = look(outer(at)!).parts.includes(at);
        const { parts } = (isThere ? look : first)(outer(at)!);
        const place = parts.indexOf(at);
        for (let one = place - 1; one >= 0 && above.length + open.length < most; one--) {
          const texts = gather(parts[one]!, { ...how, isBack: true });
          const title = titleOf(parts[one]!, look);
          const titled = title ? gather(title, how) : [];
          const isAlone = title !== null && titled.length === texts.length;
          if (title && rank > 0 && (!isAlone || look(title).rank >= rank)) {
            // The title of something else.
            if (isAlone) open = [];
            continue;
          }
          titles.push(...titled);
          if (rank === 0) told += texts.filter(telling).length - titled.filter(telling).length;
          if (isAlone) {
            above.push(...open, ...texts);
            if (rank === 0) close = [...above];
            open = [];
            rank = look(title).rank;
          } else (rank > 0 ? open : above).push(...texts);
        }
        isEnough ||= told > (titles.length > 0 ? 0 : ENOUGH);
        for (let one = place + 1; one < parts.length && !isEnough && below.length < most; one++) {
          const title = titleOf(parts[one]!, look);
          isEnough = title !== null && (rank > 0 || below.some(telling));
          if (isEnough) break;
          if (title && !above.some(telling)) heads.push(...gather(title, how));
          gather(parts[one]!, how, below);
        }
      }
      return { above, close, below, open, titles, heads };
    }
    function textsAround(seen: Seen, part: Seen, how?: Gathering): string[] {
      const { above, below, open } = around(seen, part, how);
      return [...above, ...below, ...open];
    }
    /** What one reads right before pressing it, with what goes on beside it, and the titles above it. */
    function near(seen: Seen, { steps }: Place): Near {
      // What the page shows below its bar has nothing to do with the buttons there.
      const bar = seen.node.closest(BARS);
      const isTold = bar !== null && textsAround(seen, of(bar)).some(telling);
      const whole = isTold ? of(bar) : climb(seen, steps);
      if (!whole) return { nearest: [], titles: [], close: [] };
      const { above, close, below, titles, heads } = around(seen, whole);
      const name = calledIn(seen).join(' ');
      // They lead to all of it, whichever part of that is shown beside them.
      const isOfAll = seen.node.matches('[role=tab]') || ALL.test(name);
      const texts = [...above, ...below];
      // Where something is asked, it may be the answer.
      const isOfBox = CLOSES.test(name) || (HIDES.test(name) && above.every(text => titles.includes(text)));
      const isTitled = titles.length > 0 && seen.node.closest(BOXES) !== null;
      const isClosed = isOfBox && isTitled && !/[?？]/.test(texts.join());
      if (isOfAll || isClosed) return { nearest: [], titles, close };
      const second = texts.filter(telling)[1];
      const nearest = second === undefined ? texts : texts.slice(0, texts.indexOf(second) + 1);
      const { parts } = latest(outer(seen)!);
      const next = parts[parts.indexOf(seen) + 1];
      const goesOn = next !== undefined && (typeof next === 'string' || INLINE.test(next.node.localName));
      const beside = goesOn ? gather(next, { look: latest, isFree: true, most: 1 }) : [];
      return { nearest: [...nearest, ...beside], titles: [...titles, ...heads], close, isHeaded: heads.length > 0 };
    }

    /** What the page itself marks as a row. `isTold`: by words beside what can be pressed there. */
    function markedRow(seen: Seen): { steps: number; isTold: boolean } | null {
      let [row, steps] = [outer(seen), 1];
      for (; row && !row.node.matches(ROWS); row = outer(row)) steps++;
      const isLike = ({ node }: Seen) =>
        node.localName === row!.node.localName && node.querySelector(seen.node.localName) !== null;
      if (!row || !rowsBeside(row).some(isLike)) return null;
      return { steps, isTold: freeOf(row).some(naming) };
    }

    /** Where links lead tells nothing of what stands below them. */
    const OWN = { look: latest, isFree: true, isOwn: true, most: NEAR };
    /** How far up lies the nearest part that tells of it. */
    function stepsToTold(seen: Seen): number {
      let [part, steps] = [outer(seen), 1];
      const isEnough = (part: Seen) => isLayer(part) || textsAround(seen, part, OWN).filter(telling).length > 1;
      for (; part && outer(part) && !isEnough(part); part = outer(part)) steps++;
      return steps;
    }
    /** The outermost that holds nothing else, and how far up it lies. */
    function boxAround(seen: Seen): [Seen, steps: number] {
      let [box, steps] = [seen, 0];
      for (let part = outer(box); part && first(part).parts.length === 1; part = outer(box)) {
        box = part;
        steps++;
      }
      return [box, steps];
    }
    /** A page may write "Mark as" and "read" one after the other. */
    function isOneText(part: Seen): boolean {
      const told = first(part).parts.filter(one => gather(one, { isWritten: true, most: 1 }).length > 0);
      const [inner] = told;
      return told.every(one => typeof one === 'string') || (told.length === 1 && isOneText(inner as Seen));
    }
    /** As the name and the last line of a conversation are. "Approve" and "Enter" stand in one. */
    function isInLines(part: Seen): boolean {
      const told = first(part).parts.filter(one => gather(one, { isWritten: true, most: 1 }).length > 0);
      const isLine = (one: string | Seen) => typeof one !== 'string' && !INLINE.test(one.node.localName);
      return told.length > 1 ? told.every(isLine) : told.some(one => isLine(one) && isInLines(one as Seen));
    }
    /** It says what it is, and something of that. */
    const saysMore = (texts: string[]) => texts.filter(letters).length > 1 && texts.some(telling);
    /** How far up lies what tells it from its like: its row in a list, or else the nearest part with two texts. */
    function placeOf(seen: Seen): Place {
      const called = calledIn(seen);
      // Buttons that only count something are told apart by their titles.
      const nameOf = (one: Seen, texts: string[]) => letters(texts.join(' ')) || letters(first(one).hint);
      const name = nameOf(seen, called);
      const { label, isButton } = first(seen);
      // What is called after all that stands in it, such as a conversation. "Approve, Enter" on a button is its name alone.
      const marked = markedRow(seen);
      const isShown = gather(seen, { most: 1 }).length > 0;
      const isWhole = isShown && (!isButton || name.length > 20 || marked?.isTold === false || isInLines(seen));
      const isOther = ({ node }: Seen) => !node.contains(seen.node) && !seen.node.contains(node);
      const others = () =>
        [...all.values()].filter(one => one.first && one.node.localName === seen.node.localName && isOther(one));
      const [box, up] = boxAround(seen);
      const titleIn = (texts: string[]) => texts.map(telling).filter(Boolean).join(' ');
      const isInOtherRow = (one: Seen) => {
        let [at, own]: (Seen | null)[] = [one, seen];
        while (at && own && at !== own) [at, own] = [outer(at), outer(own)];
        return at !== null && at === own && at !== outer(box);
      };
      // "Order 17, Preparing" is one, too, but not "Listen, 4 min" in each row of a list.
      const isTitled = () =>
        !isOneText(seen) && !others().some(one => titleIn(calledIn(one)) === titleIn(called) && isInOtherRow(one));
      const isCard = !label && isWhole && saysMore(called) && (called.filter(telling).length > 1 || isTitled());
      const isLike = (one: Seen) => nameOf(one, calledIn(one, called.length + 1)) === name;
      const like = new Set(isCard ? [] : others().filter(isLike));
      // What only lies around another one is called after it.
      for (const one of [...like]) for (let at = outer(one); at; at = outer(at)) like.delete(at);
      /** How many of them each part holds. */
      const held = new Map<Seen, number>();
      for (const one of like) {
        for (let at: Seen | null = one; at; at = outer(at)) held.set(at, (held.get(at) ?? 0) + 1);
      }
      let [row, steps] = isCard ? [box, up] : [seen, 0];
      for (let part = outer(row); !isCard && part && !held.has(part); part = outer(row)) {
        row = part;
        steps++;
      }
      const isRow = (one: Seen) =>
        one.node.localName === row.node.localName && (isCard ? saysMore(textsOf(one)) : held.has(one));
      const beside = rowsBeside(row).filter(isRow);
      // In a grid without rows nothing but the button itself lies around it alone.
      const isTelling =
        textsOf(row).some(text => !called.includes(text)) || beside.every(one => textsOf(one).join() !== called.join());
      if (beside.some(one => (held.get(one) ?? 0) > 1)) {
        // It is the only one of its column, whose title tells nothing of it.
        const isTold = (part: Seen) => freeOf(part).some(naming);
        let [item, up] = [outer(seen), 1];
        for (; item && item !== row && !isTold(item); item = outer(item)) up++;
        return { steps: up, isListed: true, isCard };
      }
      if (beside.length > 0 && isTelling) {
        // Several doctors offer the same times: nothing but their own part tells whose.
        const isBare = !isCard && textsOf(row).every(text => called.includes(text));
        for (let [group, up] = [outer(row), steps + 1]; isBare && group; group = outer(group), up++) {
          const kind = group.node.localName;
          if (rowsBeside(group).some(one => one.node.localName === kind && held.has(one))) {
            return { steps: up, isListed: true, isCard };
          }
        }
        return { steps, isListed: true, isCard };
      }
      // In the other rows it may be called otherwise, as "Following" is beside "Follow".
      if (marked && (isCard || marked.isTold)) return { steps: marked.steps, isListed: true, isCard };
      return { steps: stepsToTold(seen), isListed: false, isCard };
    }
    function headingOf(row: Seen): string {
      const title = titleOf(row, first);
      return (title && gather(title, { most: 1 })[0]) ?? '';
    }
    /** `then` is where it stood when it was read. */
    function standing(seen: Seen, then?: Place): Standing {
      const place = then ?? (seen.place ??= placeOf(seen));
      const part = climb(seen, place.steps);
      const called = calledIn(seen);
      // In which order they stand counts for what is looked for alone.
      const inRow = then ? textsOf : textsInList;
      let texts = !part ? [] : place.isListed ? inRow(part) : textsAround(seen, part);
      // Its name is compared by itself.
      if (place.isListed && !place.isCard && texts.every(text => called.includes(text))) texts = [];
      // Under the pointer a mail shows its tools in place of its time.
      if (then && part && place.isListed && texts.length > 0) texts.push(...unseenIn(part));
      let beside: string[][] | undefined;
      return {
        place,
        called,
        leadsTo: first(seen).leadsTo,
        ...(part &&
          place.isListed && {
            title: headingOf(part),
            head: textsOf(part)[0] ?? '',
            start: gather(part, { isWritten: true, most: ROW }).find(letters) ?? '',
            ...(!place.isCard && { free: freeOf(part) }),
          }),
        texts,
        // Of many rows that are compared few say the same.
        get beside() {
          return (beside ??= part && place.isListed ? rowsLike(part).map(textsOf) : []);
        },
        at,
      };
    }

    function fieldsIn(part: Seen, into: Seen[] = []): Seen[] {
      const { value, parts } = first(part);
      const { type = '', autocomplete = '' } = part.node;
      // What only the person fills in is theirs.
      const isTold =
        !/^(?:hidden|password|submit|reset|button|image)$/.test(type) && !/^(?:cc-|one-time-code)/.test(autocomplete);
      if (value !== undefined && isTold) into.push(part);
      for (const inner of parts) if (typeof inner !== 'string' && into.length < 50) fieldsIn(inner, into);
      return into;
    }
    const isWritten = ({ node }: Seen) =>
      node.isContentEditable ||
      node.localName === 'textarea' ||
      node.getAttribute('role') === 'textbox' ||
      (node.localName === 'input' && !/^(?:checkbox|radio|range|color|file)$/.test(node.type!));
    /** Nothing is written in any field of it. What stands in an editor is often drawn beside its field, which is empty. */
    function isBlank(page: Element): boolean {
      const fields = fieldsIn(of(page));
      const isEditor = ({ node }: Seen) =>
        node.localName !== 'input' && node.getClientRects().length > 0 && !isDrawn(node);
      return (
        fields.length < 50 &&
        !fields.some(field => isWritten(field) && (first(field).value!.trim() !== '' || isEditor(field)))
      );
    }
    /**
     * As one text, in which a number beside a price belongs to no other one: "2", "€ 19", "€ 38". A currency in an element of its own
     * may belong to the number on either side.
     */
    function joined(texts: string[]): string {
      const told = texts.map((text, at) => {
        if (PRICE.test(text)) return `| ${text} |`;
        if (/\p{N}/u.test(text) || !(PRICE.test(`${text}1`) || PRICE.test(`1${text}`))) return text;
        const [before = '', after = ''] = [texts[at - 1], texts[at + 1]];
        const [whole = ''] = AMOUNT.exec(texts.slice(Math.max(0, at - 3), at).join('|')) ?? [];
        const readings = [
          /\d$/.test(before) && `${before} ${text}`,
          whole && `${whole.replaceAll('|', '')} ${text}`,
          /^\d/.test(after) && `${text} ${after}`,
        ];
        return `| ${readings.filter(Boolean).join(' | ')} |`;
      });
      return told.join(' ');
    }
    /** An address is all that is given there. */
    function isLetter(seen: Seen): boolean {
      const around = seen.node.form ?? climb(seen, stepsToTold(seen))?.node;
      const given = [...(around?.querySelectorAll<PageElement>('input,select,textarea,iframe') ?? [])].filter(
        ({ type }) => !/^(?:hidden|checkbox|submit|button)$/.test(type ?? ''),
      );
      const [field] = given;
      const called = field && `${field.type} ${field.getAttribute('aria-label')} ${field.placeholder} ${field.name}`;
      return given.length === 1 && /mail|邮箱/i.test(called ?? '');
    }
    /** The prices that belong to it, with the other figures there. */
    function billOf(seen: Seen, told: Seen): string {
      const said = joined(gather(told, { most: ROW }));
      // What only stands under other titles costs something else then.
      const isPriced = PRICE.test(said);
      const parts: Seen[] = [];
      for (let part = outer(seen); part; part = outer(part)) {
        parts.push(part);
        // What the page costs below its bar isn't what a button there asks for.
        if (isPageBar(part.node)) break;
      }
      // What others bid goes on behind a box that lies over it. Any other price there may be the one that is paid in the box.
      const end = OWN_BID.test(said) ? parts.findIndex(coversPage) : -1;
      const within = end < 0 ? parts : parts.slice(0, end + 1);
      // What doesn't stand under its own title costs something else.
      const isFree = LETTER.test(said) && isLetter(seen);
      const near = isFree ? parts.slice(0, stepsToTold(seen)) : within;
      const without = (text: string) => (isPriced && !BID.test(said) ? text.replace(OTHERS_BID, ' ') : text);
      function nearest(tell: (part: Seen) => string[]): string {
        for (const part of near) {
          const text = without(joined(tell(part)));
          // So much as a whole page tells of more than is paid.
          if (text.length > 2000) break;
          if (PRICE.test(text) && letters(text) !== letters(said)) return text;
        }
        return '';
      }
      const own = nearest(part => {
        const { above, close, below } = around(seen, part, { most: MUCH });
        // What others have bought stands below what has a price of its own.
        const isAbove = !isPriced && PRICE.test(joined(close));
        return [...(isPriced || isFree ? close : above).reverse(), ...(isAbove ? [] : below)];
      });
      const page = parts.at(-1);
      const totals = page && !outer(page) ? (joined(gather(page, { most: 10 * MUCH })).match(TOTALS) ?? []) : [];
      const isTold = own || isFree || (totals.length > 0 && !isPriced);
      const beside = isTold ? own : nearest(part => gather(part, { most: MUCH }));
      return [isPriced ? said : '', beside, ...totals].join(' ').trim();
    }
    /** What stands in the field right before it, unless that has a button of its own. */
    function writtenBefore(seen: Seen): string {
      const part = climb(seen, stepsToTold(seen));
      const all = [...(part?.node.querySelectorAll<PageElement>('input,select,textarea,button,[role=button]') ?? [])];
      const field = all[all.indexOf(seen.node) - 1];
      return (field && first(of(field)).value) ?? '';
    }
    /**
     * What a yes is given for beside the element itself: the fields of its form, or around it, and the prices. `told`: what tells its
     * own price.
     */
    function terms(seen: Seen, told = seen): { fields: string[]; bill: string | null } {
      // Nothing is agreed to by going elsewhere.
      if (first(seen).leadsTo) return { fields: [], bill: null };
      const form = seen.node.form ?? seen.node.closest('form');
      let fields = form ? fieldsIn(of(form)) : [];
      for (let part: Seen | null = seen; !form && part && !fields.some(isWritten); part = outer(part)) {
        fields = fieldsIn(part);
      }
      const called = calledIn(seen).join(' ');
      // Whoever bids a sum of their own pays no more than that, however far the others go.
      const isOwnSum = BID.test(called) && !PRICE.test(called) && SUM.test(writtenBefore(seen));
      // "€2" alone goes to whom the words above it name.
      const given = SUM.test(called) && PRICE.test(called) ? above(seen).map(telling) : [];
      return {
        fields: [...fields.map(field => first(field).value!), ...given],
        bill: isOwnSum ? '' : billOf(seen, told),
      };
    }
    /** The last that one reads before it comes, the nearest first. */
    function above(seen: Seen): string[] {
      const part = climb(seen, stepsToTold(seen));
      return part ? around(seen, part, OWN).above.filter(telling).slice(0, LINES) : [];
    }
    return { all, of, note, climb, standing, near, above, isBlank, terms };
  }

  return { BOXES, ROWS, leadsTo, newReading };
}

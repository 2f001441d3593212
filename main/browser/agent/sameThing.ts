/**
 * Whether an element is still the one that the assistant has read: pages fill their rows anew and keep the elements, and "Pay"
 * then pays another bill. What stood there is kept beside the page, in the world where the fixed functions run, so that the same
 * lines read it then and now. These are texts of such functions, too.
 */

/** What only tells how things stand, or since when. In other languages such a change costs one more look. */
const PASSING = [
  '^(?:(?:(?:auto)?sav(?:ed|ing)|draft|loading|sending|sent|delivered|seen|read|unread|new|online|offline|away|active|last',
  'just|now|ago|at|am|pm|today|yesterday|tomorrow|secs?|seconds?|mins?|minutes?|hrs?|hours?|days?|weeks?|months?|years?',
  '(?:mon|tues?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?|jan|feb|mar|apr|may|jun|jul|aug|sept?|oct|nov|dec)(?: |$))+$',
  '^(?:刚刚|正在|自动|已?保存[中于]?|加载中?|已?发送中?|已?送达|已读|未读|在线|离线|昨天|今天|上午|下午|星期.|周.|秒|分钟?|小时|天|个?月|日|年|前| )+$',
  '(?:^| )typing(?: |$)|正在输入',
].join('|');

/** Beside a number it makes a price. */
export const CURRENCY = '(?:\\p{Sc}|[元圆円]|\\b(?:eur|euros?|usd|dollars?|gbp|chf|cny|rmb|jpy)\\b)';

const READING = `
  const BUTTONS = 'button,summary,[role=button],[role=tab],[role=option],[role=menuitem],[role=switch]';
  const FIELDS = 'input,select,textarea,[role=combobox],[aria-haspopup=listbox],[contenteditable=""],[contenteditable=true],[contenteditable=plaintext-only]';
  const NEAR = 40;
  const ROW = 20;
  const tidy = text => String(text || '').replace(/\\s+/g, ' ').trim().slice(0, 300);
  // Counters tick: numbers tell something only where nothing else does.
  const letters = text => text.toLowerCase().replace(/\\p{N}[\\p{N}.,:]*(?:[kmbhsd]\\b)?|[\\p{P}\\p{S}\\p{C}\\s]/gu, ' ').replace(/ +/g, ' ').trim();
  const telling = text => (/${PASSING}/u.test(letters(text)) ? '' : letters(text));
  const whole = text => text;

  /** The address of another page, where a press on a link does nothing but go there. */
  const leadsTo = node => {
    const isPlain = node.localName === 'a' && /^https?:$/.test(node.protocol) && !node.matches('[role],[onclick],[data-method],[data-turbo-method]');
    return isPlain && node.href.split('#')[0] !== node.ownerDocument.URL.split('#')[0] ? node.href : '';
  };
  const valueOf = field => String(/^(checkbox|radio)$/.test(field.type) ? field.checked : /^(input|select|textarea)$/.test(field.localName) ? field.value : field.innerText).slice(0, 1000);
  const around = node => {
    try { return node.parentElement || node.getRootNode().host || node.ownerDocument.defaultView.frameElement; } catch { return null; }
  };

  /** Each element of a page with its texts and all that it holds. It is read once somebody asks for it. */
  const newReading = () => {
    const all = new Map();
    const of = node => all.get(node) || all.set(node, { node }).get(node);
    const outer = seen => {
      if (seen.outer === undefined) seen.outer = around(seen.node) ? of(around(seen.node)) : null;
      return seen.outer;
    };
    const read = seen => {
      const { node } = seen;
      const said = name => tidy(node.getAttribute(name));
      const isField = node.matches(FIELDS);
      const hints = [said('alt'), said('title'), node.localName === 'svg' && tidy(node.querySelector('title')?.textContent)];
      if (isField) hints.push(said('placeholder'), /^(button|submit|reset)$/.test(node.type) && said('value'), said('name'));
      const found = { parts: [], isButton: node.matches(BUTTONS), leadsTo: leadsTo(node), label: said('aria-label'), hint: hints.find(Boolean) || '' };
      if (isField) found.value = valueOf(node);
      if (isField && node.localName !== 'button') return found;
      let isShown;
      const add = child => {
        const text = child.nodeType === 3 && tidy(child.data);
        if (text && (isShown ??= node.checkVisibility({ opacityProperty: true, visibilityProperty: true }) || getComputedStyle(node).display === 'contents')) found.parts.push(text);
        if (child.nodeType !== 1 || /^(script|style|template|noscript|head|title)$/.test(child.localName)) return;
        of(child).outer = seen;
        found.parts.push(of(child));
      };
      if (node.shadowRoot) node.shadowRoot.childNodes.forEach(add);
      node.childNodes.forEach(add);
      if (node.localName === 'iframe' && node.contentDocument?.documentElement) add(node.contentDocument.documentElement);
      return found;
    };
    const first = seen => (seen.first ??= read(seen));
    /** With what the assistant's own work has changed since. */
    const latest = seen => seen.latest || first(seen);
    const note = (seen, as) => {
      seen[as] = read(seen);
      for (const part of seen[as].parts) if (part.node) note(part, as);
    };
    const climb = (seen, steps) => {
      for (let at = 0; at < steps && seen; at++) seen = outer(seen);
      return seen;
    };

    const gather = (part, how, into = []) => {
      if (into.length >= how.most) return into;
      if (!part.node) return into.push(part), into;
      const { label, hint, parts, isButton } = (how.look || first)(part);
      if (how.isFree && isButton) return into;
      const texts = how.isWritten || !(label || hint) ? parts : [label || hint, ...parts];
      for (let at = 0; at < texts.length && into.length < how.most; at++) gather(texts[how.isBack ? texts.length - 1 - at : at], how, into);
      return into;
    };
    const calledIn = (seen, most = ROW) => {
      if (first(seen).label) return [seen.first.label];
      const written = gather(seen, { isWritten: true, most });
      return written.length > 0 ? written : gather(seen, { most });
    };
    const textsOf = row => {
      const texts = [...new Set([...gather(row, { isFree: true, most: ROW }), ...gather(row, { most: ROW })])];
      return [...texts.filter(telling), ...texts.filter(text => !telling(text))];
    };
    const rowsBeside = row => {
      const parts = outer(row) ? first(outer(row)).parts : [];
      const place = parts.indexOf(row);
      return parts.slice(Math.max(0, place - ROW), place + ROW).filter(one => one.node && one !== row);
    };
    /** Texts that stand on no button: those before it, the nearest first, then those after it. */
    const textsNear = (seen, part) => {
      const [before, after] = [[], []];
      const how = { look: latest, isFree: true, most: NEAR };
      for (let at = seen; at && at !== part; at = outer(at)) {
        const { parts } = latest(outer(at));
        const place = parts.indexOf(at);
        for (let one = place - 1; one >= 0 && before.length < NEAR; one--) gather(parts[one], { ...how, isBack: true }, before);
        for (let one = place + 1; one < parts.length && after.length < NEAR; one++) gather(parts[one], how, after);
      }
      return [...before, ...after].map(telling).filter(Boolean);
    };

    /** How far up lies what tells it from its like: its row in a list, or else the nearest part with two texts. */
    const placeOf = seen => {
      const called = calledIn(seen);
      const name = letters(called.join(' '));
      // What is called after all that stands in it, such as a conversation. "Approve, Enter" on a button is its name alone.
      const isCard = !seen.first.label && called.filter(telling).length > 1 && (!seen.first.isButton || name.length > 20);
      const isLike = one => one !== seen && one.first && one.node.localName === seen.node.localName && letters(calledIn(one, called.length + 1).join(' ')) === name;
      const held = new Set();
      for (const one of isCard ? [] : [...all.values()].filter(isLike)) for (let at = one; at && !held.has(at); at = outer(at)) held.add(at);
      let [row, steps] = [seen, 0];
      const isAlone = part => (isCard ? first(part).parts.length === 1 : !held.has(part));
      for (; outer(row) && isAlone(outer(row)); row = outer(row)) steps++;
      const isRow = one => one.node.localName === row.node.localName && (isCard ? textsOf(one).filter(telling).length > 1 : held.has(one));
      const beside = rowsBeside(row).filter(isRow);
      // In a grid without rows nothing but the button itself lies around it alone.
      const saysMore = textsOf(row).some(text => !called.includes(text)) || beside.every(one => textsOf(one).join() !== called.join());
      if (beside.length > 0 && saysMore) return { steps, isListed: true, isCard };
      let part = outer(seen);
      for (steps = 1; part && outer(part) && textsNear(seen, part).length < 2; part = outer(part)) steps++;
      return { steps, isListed: false, isCard: false };
    };
    const standing = (seen, place = (seen.place ??= placeOf(seen))) => {
      const part = climb(seen, place.steps);
      const texts = !part ? [] : place.isListed ? textsOf(part) : textsNear(seen, part);
      const beside = part && place.isListed ? rowsBeside(part).map(textsOf) : [];
      return { place, called: calledIn(seen), leadsTo: seen.first.leadsTo, texts, beside };
    };

    const fieldsIn = (part, into = []) => {
      const { value, parts } = first(part);
      // What only the person fills in is theirs.
      const isTold = !/^(hidden|password|submit|reset|button|image)$/.test(part.node.type) && !/^(cc-|one-time-code)/.test(part.node.autocomplete);
      if (value !== undefined && isTold) into.push(part);
      for (const inner of parts) if (inner.node && into.length < 50) fieldsIn(inner, into);
      return into;
    };
    const isWritten = ({ node }) => node.isContentEditable || node.localName === 'textarea' || (node.localName === 'input' && !/^(checkbox|radio|range|color|file)$/.test(node.type));
    const isBlank = page => {
      const fields = fieldsIn(of(page));
      return fields.length < 50 && !fields.some(field => isWritten(field) && field.first.value.trim());
    };
    /** What a yes is given for beside the element itself: the fields of its form, or around it, and the nearest prices. */
    const terms = seen => {
      // Nothing is agreed to by going elsewhere.
      if (first(seen).leadsTo) return { fields: [], bill: null };
      const form = seen.node.form || seen.node.closest('form');
      let fields = form ? fieldsIn(of(form)) : [];
      for (let part = seen; !form && part && !fields.some(isWritten); part = outer(part)) fields = fieldsIn(part);
      const isPriced = text => /${CURRENCY}\\s*\\d|\\d\\s*${CURRENCY}/iu.test(text);
      const own = gather(seen, { most: ROW }).join(' ');
      let bill = isPriced(own) ? own : '';
      for (let part = outer(seen); part; part = outer(part)) {
        const text = gather(part, { most: 300 }).join(' ');
        const saysMore = isPriced(text) && letters(text) !== letters(own);
        // So much as a whole page tells of more than is paid.
        if (saysMore && text.length <= 2000) bill = text;
        if (saysMore || text.length > 2000) break;
      }
      return { fields: fields.map(field => field.first.value), bill };
    };
    return { all, of, note, climb, standing, isBlank, terms };
  };`;

const COMPARING = `
  const isIn = (texts, text, by) => texts.some(one => by(one) === by(text));
  /** The first text of a row that no other one has, by its letters if they will do. */
  const tellingOf = ({ called, texts, beside }) => {
    for (const text of texts) {
      const by = [telling, whole].find(by => by(text) && !beside.some(row => isIn(row, text, by)));
      if (by) return { text, by };
    }
    return { text: texts.find(text => !called.includes(text)) || texts[0] || '', by: whole };
  };
  const isSame = (then, now) => {
    if (then.leadsTo || now.leadsTo) return then.leadsTo === now.leadsTo;
    const { isListed, isCard } = then.place;
    const { text, by } = tellingOf(then);
    // In a card only what comes after the telling text may change.
    const name = ({ called }) => called.slice(0, isCard ? then.called.indexOf(text) + 1 : ROW).join(' ');
    const isCalled = letters(name(then)) ? letters(name(then)) === letters(name(now)) : name(then) === name(now);
    if (!isCalled) return false;
    // Where another one says the same by now, all that it said must still be there.
    if (isListed) return isIn(now.texts, text, by) && (!now.beside.some(row => isIn(row, text, by)) || then.texts.every(one => !telling(one) || isIn(now.texts, one, telling)));
    // It is another thing once something has come in the place of what has gone. In a long part a little always has.
    const isReplaced = (text, at) => {
      if (now.texts.includes(text)) return false;
      const before = then.texts.slice(0, at).findLast(one => now.texts.includes(one));
      const next = now.texts[now.texts.lastIndexOf(before) + 1];
      return next !== undefined && !then.texts.includes(next);
    };
    return !then.texts.slice(0, 2).some(isReplaced) && then.texts.filter(isReplaced).length <= then.texts.length / 10;
  };`;

/** Gives `same` to the function that it stands in. */
export const SAME_THING = `const same = (() => {
  ${READING}
  ${COMPARING}
  const KEPT = Symbol.for('what the assistant has read');
  const pageNow = () => ({ entry: globalThis.navigation?.currentEntry?.key ?? null, url: location.href });
  const readAll = () => {
    const reading = newReading();
    // What can't be read must not keep the assistant from all the rest.
    try { reading.note(reading.of(document.documentElement), 'first'); } catch {}
    return reading;
  };
  return {
    leadsTo,
    notePage(isFirst) {
      if (!isFirst || !globalThis[KEPT]) globalThis[KEPT] = { ...readAll(), page: pageNow() };
    },
    noteWork(element) {
      const kept = globalThis[KEPT];
      if (!kept) return;
      kept.page = pageNow();
      kept.left = readAll();
      for (const one of kept.all.values()) one.then = undefined;
      const seen = kept.all.get(element);
      const part = seen?.place && kept.climb(seen, seen.place.steps);
      if (part) kept.note(part, 'latest');
    },
    findAgain(element) {
      const kept = globalThis[KEPT];
      const seen = kept && !element.isConnected && kept.all.get(element);
      if (!seen) return null;
      const then = kept.standing(seen);
      const likeIn = (reading, nodes) => nodes.filter(one => one.localName === element.localName && isSame(then, reading.standing(reading.of(one), then.place)));
      const [found, ...others] = likeIn(newReading(), [...document.querySelectorAll(element.localName)]);
      return found && others.length === 0 && likeIn(kept, [...kept.all.keys()]).length === 1 ? found : null;
    },
    /**
     * About what a person has agreed to; "read" where they were asked about what the assistant had read, and "ask" where they
     * are to be asked now.
     */
    compare(element, agreed) {
      const kept = globalThis[KEPT];
      const seen = kept?.all.get(element);
      const then = agreed?.thing || (seen && (seen.then ??= kept.standing(seen)));
      const isStill = () => {
        const reading = newReading();
        return !then || isSame(then, reading.standing(reading.of(element), then.place));
      };
      // The page forgets what was read once nobody controls it any more, as after a long question.
      const found = { isStill, isSame: Boolean(kept || agreed?.thing) && isStill(), before: null, now: null };
      if (!agreed) return found;
      const now = agreed === 'ask' ? readAll() : newReading();
      const thing = now.of(element);
      found.now = { ...now.terms(thing), ...pageNow() };
      if (agreed === 'ask') Object.assign(found.now, { thing: now.standing(thing), isBlank: now.isBlank(document.documentElement) });
      if (agreed.thing) found.before = agreed;
      else if (agreed === 'read' && kept) {
        // Fields and prices as the assistant left them: "Express" may have cost something.
        const left = kept.left || kept;
        const was = left.all.get(element);
        found.before = { ...(was ? left.terms(was) : { fields: [], bill: null }), ...kept.page };
      }
      return found;
    },
  };
})();`;

export const MEMORY_FUNCTIONS = {
  /** Before the page is told to the assistant: what changes in between is then no longer the same. `isFirst`: unless it was. */
  notePage: `function (isFirst) { ${SAME_THING} same.notePage(isFirst); }`,
  /** After the assistant's own work: what is near the element may have changed by it, and the fields are as it left them. */
  noteWork: `function () { ${SAME_THING} same.noteWork(this); }`,
  /** What was built anew for an element that has gone: where one alone said the same then, and one alone does now. */
  findAgain: `function () { ${SAME_THING} return same.findAgain(this); }`,
} as const;

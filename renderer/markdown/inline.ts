/**
 * The words inside a block: emphasis, code, links. Each character is looked at a bounded number of times, whatever
 * somebody has written, and what is nested stays flat enough to be drawn.
 */
import type { Token, Tokens } from 'marked';
import { HIDDEN_BEGINS, hiddenAt, unhidden } from './hidden.ts';

export type Links = Readonly<Record<string, Pick<Tokens.Link, 'href' | 'title'>>>;

/** Ends a text that is still being written: stands for all signs that would close what is open in it. */
export const UNFINISHED = '\ue000';

/** Emphasis and brackets that are open at the same time. Of more the oldest stay as they were written. */
const MOST_OPEN = 24;
const MOST_OF_ADDRESS = 4_000;

/** In Chinese and Japanese text it follows an address without a space. */
const WIDE_PUNCTUATION = '\\u3000-\\u303f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65“”‘’…';
const SPACE = /\s/;
const ESCAPED = /[!-/:-@[-`{-~]/;
/** In words and sums of these letters markers are meant as they stand: `2*3`, `snake_case`. */
const PLAIN = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{N}]/u;
const WORD = /[\p{L}\p{N}]/u;
/** Before `_` in names: `$_POST`, `parent::__construct`. */
const OF_NAME = /[\p{L}\p{N}$:./\\@#&=+-]/u;
const SIGN = /[\p{P}\p{S}]/u;
const OPENING = /[\p{Ps}\p{Pi}]/u;
/** Follows a word, and begins none: `价格*，`. But `.env` is one. */
const ENDING = /^(?:[\p{Pe}\p{Pf}!%,:;?、。！，：；？…]|\.(?:\s|$))/u;
const BEFORE_NOTE = /[\p{L}\p{N}\p{Pe}\p{Pf}.,;:!?%"'*_。，！？]/u;
const LETTER = /\p{L}/u;
const DIGIT = /\p{N}/u;
const TO_NEXT = new RegExp(`[^\\\\\`*_~[\\]!<\\n@hHwW\\ue000${HIDDEN_BEGINS}]+`, 'y');
const ADDRESS = new RegExp(`(?:https?://|www\\.)[^\\s<\\ue000${WIDE_PUNCTUATION}]{1,${MOST_OF_ADDRESS}}`, 'iy');
const IN_BRACKETS = /<([a-z][a-z\d+.-]{1,31}:[^\s<>]{0,4000}|[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,8})>/iy;
const TAG = /<(?:[a-z][^<>]*|\/[a-z][^<>]*|[?!][^<>]*)>/iy;
/** `> [!WARNING]` */
export const KIND_OF_QUOTE = /^\[!(note|tip|important|warning|caution)\](?![([])/i;
/** All others are shown as they were written. */
const DRAWN_TAG = /^<(\/?)(su[bp]|kbd|u|mark)(?:\s[^>]*)?>$/i;
const MAIL_NAME = /\w[\w.+-]{0,63}$/;
const MAIL_HOST = /@[a-z\d](?:[\w-]{0,62}\.){1,8}[a-z][\w-]{1,62}/iy;

const at = (pattern: RegExp, text: string, place: number): RegExpExecArray | null => {
  pattern.lastIndex = place;
  return pattern.exec(text);
};

interface Role {
  opens: boolean;
  closes: boolean;
  isInWord?: boolean;
}

/** What a marker may do between the character before it and the two after it. */
function markerRole(run: string, before: string, next: string): Role {
  const after = next[0] ?? ' ';
  if (run.length > 3 || (run[0] === '~' && run.length !== 2)) return { opens: false, closes: false };
  if (run[0] !== '_' && PLAIN.test(before) && PLAIN.test(after)) return roleInWord(run, before, after);
  // Chinese has no spaces around `**“this”**`, so beside a word the form of the sign decides.
  const begins =
    !SIGN.test(after) || !WORD.test(before) || OPENING.test(after) || (!PLAIN.test(before) && !ENDING.test(next));
  const ends = !WORD.test(after) || !OPENING.test(before);
  return {
    opens: !SPACE.test(after) && begins && (run[0] !== '_' || !OF_NAME.test(before)),
    closes: !SPACE.test(before) && ends && (run[0] !== '_' || !WORD.test(after)),
  };
}

/** `**A**pplication` and `habl**o**`, but `2**3`, `2*3*4` and `x**n + y**n`. */
function roleInWord(run: string, before: string, after: string): Role {
  const isWord = LETTER.test(before) && LETTER.test(after);
  if (run.length === 1) return { opens: false, closes: isWord, isInWord: true };
  return { opens: isWord, closes: !DIGIT.test(before) || !DIGIT.test(after), isInWord: true };
}

interface Open {
  marker: string;
  /** Where its text token stands among the others. */
  index: number;
  /** Where its words begin in the source. */
  from: number;
  /** It stands within a word, and so does what ends it. */
  isInWord: boolean;
}

const text = (raw: string): Token => ({ type: 'text', raw, text: raw }) as Token;

export function readInline(source: string, links: Links = {}): Token[] {
  const tokens: Token[] = [];
  const marks: Open[] = [];
  const brackets: Open[] = [];
  const ticks = tickRuns(source);
  /** Nothing closes a comment from here on. */
  let noCommentEnd = false;
  let place = 0;

  const add = (token: Token, length: number) => {
    const last = tokens.at(-1);
    // Markers keep a token of their own: what they open may still begin there.
    const isMarker = marks.at(-1)?.index === tokens.length - 1 || brackets.at(-1)?.index === tokens.length - 1;
    if (token.type === 'text' && last?.type === 'text' && !isMarker) {
      last.raw += token.raw;
      (last as { text: string }).text += token.raw;
    } else tokens.push(token);
    place += length;
  };
  const open = (list: Open[], marker: string, isInWord = false) => {
    tokens.push(text(marker));
    place += marker.length;
    list.push({ marker, index: tokens.length - 1, from: place, isInWord });
    if (list.length > MOST_OPEN) list.shift();
  };
  /** Puts everything since the opening marker into one token. */
  const wrap = (index: number, make: (inner: Token[]) => Token) => {
    const inner = tokens.splice(index);
    inner.shift();
    tokens.push(make(inner));
    while ((marks.at(-1)?.index ?? -1) >= index) marks.pop();
    while ((brackets.at(-1)?.index ?? -1) >= index) brackets.pop();
  };

  /** The last blank, and how far was looked for one. */
  let blank = -1;
  let looked = 0;
  const isOneWord = (from: number) => {
    for (; looked < place; looked++) if (SPACE.test(source[looked]!)) blank = looked;
    return blank < from;
  };

  function emphasis(run: string) {
    const opened = marks.reduce((sum, { marker }) => sum + (marker[0] === run[0] ? marker.length : 0), 0);
    const isBetween = !SPACE.test(source[place - 1] ?? ' ') && !SPACE.test(source[place + run.length] ?? ' ');
    // `**one****two**`: what follows the half that closes is read by itself.
    const isTwo = isBetween && run.length > 2 && opened > 0 && opened < run.length && run.length <= opened + 3;
    markers(isTwo ? run.slice(0, opened) : run);
  }

  function markers(run: string) {
    const role = markerRole(run, source[place - 1] ?? ' ', source.slice(place + run.length, place + run.length + 2));
    const { opens, closes: mayClose, isInWord = false } = role;
    const isOfWord = isInWord && run.length === 1;
    const fits = (one: Open) =>
      one.marker[0] === run[0] &&
      (!isOfWord || one.marker === run) &&
      (!(isOfWord || one.isInWord) || isOneWord(one.from));
    const isOpen = (length: number) => marks.some(one => one.marker.length === length && fits(one));
    // What may as well begin something ends only its like: `**he said: *yes*.**` Three are both kinds at once.
    const isLike = isOpen(run.length) || isOpen(3) || (run.length === 3 && isOpen(1) && isOpen(2));
    const closes = mayClose && (!opens || isLike);
    let left = run;
    while (closes && left !== '') {
      const held =
        marks.findLast(one => one.marker.length === left.length && fits(one)) ??
        marks.findLast(one => fits(one) && one.marker.length < left.length) ??
        marks.findLast(fits);
      if (!held) break;
      const marker = held.marker.length > left.length ? left : held.marker;
      const rest = held.marker.slice(marker.length);
      wrap(held.index, inner => emphasized(marker, inner));
      if (rest !== '') {
        const wrapped = tokens.pop()!;
        tokens.push(text(rest));
        marks.push({ ...held, marker: rest, index: tokens.length - 1 });
        tokens.push(wrapped);
      }
      left = left.slice(marker.length);
      place += marker.length;
    }
    if (left === '') return;
    if (opens && left === run) open(marks, run, isInWord);
    else add(text(left), left.length);
  }

  /** Here a text ends that is still being written: what is open in it counts as closed. */
  function endForNow() {
    const from = source[place + 1] === ']' ? (brackets.at(-1)?.index ?? 0) : 0;
    place++;
    for (const { marker, index, isInWord, from: begun } of marks.filter(({ index }) => index >= from).reverse()) {
      if (isInWord && !isOneWord(begun)) continue;
      // Nothing stands behind it yet.
      if (index === tokens.length - 1) tokens.pop();
      else wrap(index, inner => emphasized(marker, inner));
    }
    marks.length = marks.filter(({ index }) => index < from).length;
  }

  function closeBracket() {
    const held = brackets.pop();
    if (!held) return add(text(']'), 1);
    const words = source.slice(held.from, place);
    const note = noteAt(held.from - 1, words);
    if (note) {
      wrap(held.index, () => noteOf(words.slice(1)));
      place += note.length;
      return;
    }
    const found = target(source, place + 1, words, links);
    if (!found) return add(text(']'), 1);
    const isImage = held.marker === '![';
    const raw = source.slice(held.from - held.marker.length, found.end);
    const { href, title } = found;
    const isSource = found.end === place + 1 && /^\d{1,3}$/.test(words);
    wrap(held.index, inner =>
      isImage
        ? ({ type: 'image', raw, href, title, text: plainText(inner), tokens: [] } as Token)
        : ({
            type: 'link',
            raw,
            href,
            title,
            text: words,
            tokens: isSource ? [noteOf(words)] : withoutLinks(inner),
          } as Token),
    );
    // Links hold no links, so what is still open can't become one.
    if (!isImage) brackets.length = 0;
    place = found.end;
  }

  /** What ends the number of a note: `word.[^1]`, and `[^1]: ` before the note itself. In a sentence `[^abc]` means a sign. */
  function noteAt(from: number, words: string): string | null {
    if (!/^\^[^\s^]{1,40}$/.test(words)) return null;
    const before = source[from - 1] ?? '\n';
    const itself = before === '\n' ? at(/\]:/y, source, place) : null;
    return itself?.[0] ?? (/^\^\d+$/.test(words) || BEFORE_NOTE.test(before) ? ']' : null);
  }

  function angle() {
    const address = at(IN_BRACKETS, source, place);
    if (address) {
      const [raw, href = ''] = address;
      return add(linkTo(raw, href, href.includes(':') ? href : `mailto:${href}`), raw.length);
    }
    if (source.startsWith('<!--', place)) {
      const end = noCommentEnd ? -1 : source.indexOf('-->', place + 4);
      noCommentEnd = end < 0;
      if (end >= 0) return add(html(source.slice(place, end + 3)), end + 3 - place);
    }
    const tag = at(TAG, source, place)?.[0];
    if (!tag) return add(text('<'), 1);
    const [, end, name] = DRAWN_TAG.exec(tag) ?? [];
    const begin = name && `<${name.toLowerCase()}>`;
    if (begin && !end) {
      open(marks, begin);
      place += tag.length - begin.length;
      return;
    }
    const held = begin ? marks.findLast(({ marker }) => marker === begin) : undefined;
    if (!held) return add(html(tag), tag.length);
    wrap(held.index, inner => emphasized(held.marker, inner));
    place += tag.length;
  }

  function word() {
    const address = PLAIN.test(source[place - 1] ?? ' ') ? null : at(ADDRESS, source, place);
    const shown = address && withoutEnd(address[0].split('](', 1)[0]!);
    if (!shown || !/^(?:www\..|https?:\/\/[^/])/i.test(shown)) return add(text(source[place]!), 1);
    return add(linkTo(shown, shown, /^www/i.test(shown) ? `http://${shown}` : shown), shown.length);
  }

  function mail() {
    const last = tokens.at(-1);
    const name = last?.type === 'text' ? MAIL_NAME.exec(last.raw.slice(-64))?.[0] : undefined;
    const host = name && at(MAIL_HOST, source, place)?.[0];
    if (!last || !name || !host) return add(text('@'), 1);
    last.raw = last.raw.slice(0, -name.length);
    (last as { text: string }).text = last.raw;
    tokens.push(linkTo(name + host, name + host, `mailto:${name}${host}`));
    place += host.length;
  }

  const [kind, name] = KIND_OF_QUOTE.exec(source) ?? [];
  if (kind && name) {
    tokens.push(emphasized('**', [text(name[0]!.toUpperCase() + name.slice(1).toLowerCase())]));
    place = kind.length;
  }

  while (place < source.length) {
    const plain = at(TO_NEXT, source, place)?.[0];
    if (plain) {
      add(text(plain), plain.length);
      continue;
    }
    const character = source[place]!;
    const formula = hiddenAt(source, place);
    if (formula) addFormula(formula);
    else if (character === '\\') {
      const next = source[place + 1] ?? '';
      if (next === '\n') add({ type: 'br', raw: '\\\n' }, 2);
      else if (ESCAPED.test(next)) add({ type: 'escape', raw: `\\${next}`, text: next }, 2);
      else add(text('\\'), 1);
    } else if (character === '`') {
      const run = runAt(source, place);
      const end = ticks(run.length, place + run.length);
      if (end === undefined) add(text(run), run.length);
      else add(codespan(source.slice(place, end + run.length), run.length), end + run.length - place);
    } else if (character === '*' || character === '_' || character === '~') emphasis(runAt(source, place));
    else if (character === '[') open(brackets, '[');
    else if (character === '!' && source[place + 1] === '[') open(brackets, '![');
    else if (character === ']') closeBracket();
    else if (character === '<') angle();
    else if (character === '@') mail();
    else if (character === '\n') lineEnd();
    else if (character === UNFINISHED && /^(?:$|[\]\ue000])/.test(source.slice(place + 1, place + 2))) endForNow();
    else if (/[hw]/i.test(character)) word();
    else add(text(character), 1);
  }
  return tokens;

  /** One that fills its line stands on a line of its own, whatever is around it. */
  function addFormula({ written, length }: { written: string; length: number }) {
    const end = place + length;
    const isLine =
      /^(?:\$\$|\\\[)/.test(written) &&
      /(?:^|\n)[ \t]*$/.test(source.slice(Math.max(0, place - MOST_INDENT), place)) &&
      /^[ \t\ue000]*(?:\n|$)/.test(source.slice(end, end + MOST_INDENT));
    if (isLine && isBlank(tokens.at(-1))) tokens.pop();
    if (isLine && tokens.at(-1)?.type === 'br') tokens.pop();
    add({ type: 'formula', raw: written, text: written, isLine }, length);
  }

  function lineEnd() {
    const last = tokens.at(-1);
    if (last?.type === 'formula' && last['isLine']) {
      place++;
      return;
    }
    if (last?.type === 'text') {
      last.raw = last.raw.trimEnd();
      (last as { text: string }).text = last.raw;
    }
    add(source.slice(place).trim() === '' ? text('\n') : { type: 'br', raw: '\n' }, 1);
  }
}

/** What stands before or behind a formula on its line. */
const MOST_INDENT = 40;
const isBlank = (token: Token | undefined) => token?.type === 'text' && token.raw.trim() === '';

const noteOf = (name: string): Token => ({ type: 'note', raw: name, text: name });
const html = (tag: string): Token => {
  const raw = unhidden(tag);
  return { type: 'html', raw, text: raw, block: false, pre: false } as Token;
};
const linkTo = (raw: string, words: string, href: string): Token =>
  ({ type: 'link', raw, href: unhidden(href), title: null, text: words, tokens: [text(unhidden(words))] }) as Token;

function emphasized(marker: string, tokens: Token[]): Token {
  const of = (type: string, inner: Token[]) => ({ type, raw: '', text: '', tokens: inner }) as Token;
  if (marker[0] === '<') return of(marker.slice(1, -1), tokens);
  if (marker[0] === '~') return of('del', tokens);
  if (marker.length === 3) return of('em', [of('strong', tokens)]);
  return of(marker.length === 2 ? 'strong' : 'em', tokens);
}

function codespan(raw: string, ticks: number): Token {
  const code = unhidden(raw.slice(ticks, -ticks)).replace(/\n/g, ' ');
  const isPadded = code.startsWith(' ') && code.endsWith(' ') && code.trim() !== '';
  return { type: 'codespan', raw, text: isPadded ? code.slice(1, -1) : code } as Token;
}

const insideOf = (token: Token): Token[] | undefined => ('tokens' in token ? token.tokens : undefined);

const plainText = (tokens: readonly Token[]): string =>
  tokens.map(token => plainText(insideOf(token) ?? []) || ('text' in token ? token.text : ' ')).join('');

/** Words that are a link already: addresses in them are words, and pictures can only be named. */
const withoutLinks = (tokens: readonly Token[]): Token[] =>
  tokens.flatMap(token => {
    const inside = insideOf(token);
    if (token.type === 'link') return inside ?? [];
    if (token.type === 'image') return [{ ...token, href: '' } as Token];
    return [inside ? ({ ...token, tokens: withoutLinks(inside) } as Token) : token];
  });

function runAt(source: string, from: number): string {
  let to = from;
  while (source[to] === source[from]) to++;
  return source.slice(from, to);
}

/** Finds the next run of so many backticks. The places asked about only ever go up. */
function tickRuns(source: string): (length: number, from: number) => number | undefined {
  let runs: Map<number, number[]> | null = null;
  return (length, from) => {
    if (!runs) {
      runs = new Map();
      for (const { 0: run, index } of [...source.matchAll(/`+/g)].reverse()) {
        const alike = runs.get(run.length);
        if (alike) alike.push(index);
        else runs.set(run.length, [index]);
      }
    }
    const places = runs.get(length);
    while (places?.length && places.at(-1)! < from) places.pop();
    return places?.at(-1);
  };
}

/** Where the words that end at `from` lead, if they are a link. */
function target(source: string, from: number, words: string, links: Links) {
  if (source[from] === '(') {
    const found = destination(source, from + 1);
    if (found) return found;
  }
  const label = source[from] === '[' ? /\[([^[\]]{0,999})\]/y : null;
  const named = label && at(label, source, from);
  const tag = (named?.[1] || words).slice(0, 1_000).toLowerCase().replace(/\s+/g, ' ');
  const found = links[tag];
  // `[constructor]` names no address.
  const end = from + (named?.[0].length ?? 0);
  return typeof found?.href === 'string' ? { ...found, href: found.href.replace(UNFINISHED, ''), end } : null;
}

const GAP = /\s{0,99}/y;
const ENCLOSED = /<([^<>\n]{0,4000})>/y;
const TITLE = /"((?:\\.|[^"\\]){0,999})"|'((?:\\.|[^'\\]){0,999})'/y;

/** `address "title")` */
function destination(source: string, from: number) {
  const gap = (place: number) => place + at(GAP, source, place)![0].length;
  let end = gap(from);
  const enclosed = at(ENCLOSED, source, end);
  let href = enclosed?.[1];
  if (enclosed) end += enclosed[0].length;
  else {
    const begin = end;
    for (let depth = 0; end - begin < MOST_OF_ADDRESS && end < source.length; end++) {
      const character = source[end]!;
      if (character === '\\' && end + 1 < source.length) end++;
      else if (character === '(') depth++;
      else if ((character === ')' && depth-- === 0) || SPACE.test(character)) break;
      // Another link begins: this one has no end.
      else if (character === ']' && source[end + 1] === '(') return null;
    }
    href = source.slice(begin, end);
  }
  const afterGap = gap(end);
  const title = afterGap > end ? at(TITLE, source, afterGap) : null;
  end = gap(afterGap + (title?.[0].length ?? 0));
  if (source[end] !== ')') return null;
  const plain = (words = '') => unhidden(words).replace(/\\([!-/:-@[-`{-~])/g, '$1');
  return { href: plain(href), title: title ? plain(title[1] ?? title[2]) : '', end: end + 1 };
}

/** An address in a sentence without the signs that belong to the sentence. */
function withoutEnd(address: string): string {
  let end = address.length;
  let open = address.split('(').length - address.split(')').length;
  for (; end > 0; end--) {
    const last = address[end - 1]!;
    if (last === ')' && open < 0) open++;
    else if (!/[?!.,:;*_~'"\]]/.test(last)) break;
  }
  return address.slice(0, end);
}

/** Whether what the assistant read is still there. Pages fill their rows anew and keep the elements: "Pay" then pays another bill. */
import { inAppBrowserOutOfBoundsOfNameV1 } from '../../../core-contracts/browser/actionRisk.ts';
import type { SnapshotRef } from './browserRuns.ts';
import type { DomLayout, LayoutDocument } from './domLayout.ts';
import { CURRENCY } from './fixedFunctions.ts';
import type { InspectFacts } from './pageAccess.ts';

type Words = ReadonlySet<string>;
/** Scripts without blanks count by their signs. */
const WORD = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|\p{N}+|[\p{L}\p{M}]+/gu;
const wordsOf = (text: string): Words =>
  new Set(
    text
      .replace(/\p{Cf}/gu, '')
      .toLowerCase()
      .match(WORD),
  );
const isNumber = (word: string) => /^\p{N}/u.test(word);
/** Counters tick and prices change: numbers tell something only where nothing else does. */
const lettersOf = (words: Iterable<string>) => [...words].filter(word => !isNumber(word));

/** Two people of the same first name share half of their words. */
const mostly = (words: readonly string[], now: Words) =>
  words.length === 0 || words.filter(word => now.has(word)).length > words.length / 2;
const likeness = (a: Words, b: Words) => a.intersection(b).size / Math.max(a.size, b.size, 1);
/** What hardly any of the others says, too. */
const rareIn = (words: Iterable<string>, others: readonly Words[]) =>
  [...words].filter(word => others.filter(one => one.has(word)).length <= others.length / 2);

export type Standing = Pick<InspectFacts, 'named' | 'row' | 'beside'>;
type Agreed = Standing & Pick<InspectFacts, 'bill' | 'filled'>;

function isSameName(name: string, now: string, others: readonly string[] = []): boolean {
  const [was, is] = [wordsOf(name), wordsOf(now)];
  const letters = lettersOf(was);
  // The days of a calendar.
  if (letters.length === 0) return was.isSubsetOf(is);
  const alike = others.map(wordsOf).filter(one => {
    const shared = letters.filter(word => one.has(word)).length;
    return shared >= letters.length / 2 && shared < letters.length;
  });
  return mostly(letters, is) && mostly(rareIn(letters, alike), is);
}

/** `others` are the rows that were read together with it. */
function isSameRow(text: string, { row, beside }: Standing, others: readonly string[] = []): boolean {
  const [was, is] = [wordsOf(text), wordsOf(row)];
  const rivals = others.map(wordsOf);
  const same = likeness(was, is);
  if (same === 1) return true;
  // Another one has come to where it was, or it has moved on to another place.
  if (rivals.some(one => likeness(one, is) > same) || beside.some(one => likeness(wordsOf(one), was) > same)) {
    return false;
  }
  const rare = rareIn(was, rivals);
  const letters = lettersOf(rare);
  if (!rivals.some(one => letters.every(word => one.has(word))) && letters.length > 0) return mostly(letters, is);
  const numbers = rare.filter(isNumber);
  return numbers.length === 0 || numbers.some(one => is.has(one));
}

const NEARBY = 40;

/** `refs` are all that the assistant read of the page. */
export function isAsRead(ref: SnapshotRef, refs: Iterable<SnapshotRef>, now: Standing, name = now.named) {
  const all = [...refs];
  const at = all.indexOf(ref);
  const others = all.slice(Math.max(0, at - NEARBY), at + NEARBY).filter(one => one !== ref);
  const names = others.map(one => one.name);
  const rows = others.flatMap(({ row }) =>
    row && row.group === ref.row?.group && row.backendNodeId !== ref.row.backendNodeId ? [row.text] : [],
  );
  return isSameName(ref.name, name, names) && (!ref.row || isSameRow(ref.row.text, now, rows));
}

const TIME =
  '(?:\\d+\\s*(?::|h|hours?|std\\.?|stunden?|小时|m|mins?|minutes?|minuten?|分钟?)\\s*)+\\d+|\\d+\\s*(?:(?:s|secs?|seconds?|sek|sekunden?|mins?|minutes?|minuten?)\\b|秒|分)';
const AMOUNT = `\\d[\\d.,'’]*`;
const FIGURE = new RegExp(
  `(?<time>${TIME})|${CURRENCY}\\s*(?<before>${AMOUNT})|(?<after>${AMOUNT})\\s*${CURRENCY}|\\p{N}+`,
  'giu',
);
const MAY_MOVE = 0.03;
const LATE_S = 3;

interface Figure {
  said: string;
  /** In the smallest unit that is told. */
  time: number | null;
  amount: number | null;
}

function readFigures(text: string): Figure[] {
  return [...text.normalize('NFKC').matchAll(FIGURE)].map(([said, ...groups]) => {
    const [time, ...amounts] = groups;
    const amount = amounts
      .find(Boolean)
      ?.replace(/[.,'’](?=\d{3}(?!\d))/g, '')
      .replace(',', '.');
    return {
      said: said.replace(/\s/g, ''),
      time: time === undefined ? null : time.match(/\d+/g)!.reduce((sum, part) => sum * 60 + Number(part), 0),
      amount: amount === undefined ? null : Number.parseFloat(amount),
    };
  });
}

/** Of a countdown or a clock. "19:15" and "19:00" are two tables: a countdown that stands there is asked about anew. */
function hasRunOn(was: number, is: number, seconds: number): boolean {
  const moved = Math.abs(is - was);
  const isCountdown = is < was && (was % 5 !== 0 || is % 5 !== 0) && Math.abs(moved - seconds) <= LATE_S;
  return isCountdown || Math.abs(moved * 60 - seconds) <= 60;
}

/** Live prices move a little, and times by as long as the question was open. All else tells what is paid, and how much. */
function areSameFigures(was: readonly Figure[], is: readonly Figure[], seconds: number): boolean {
  return (
    was.length === is.length &&
    was.every(({ said, time, amount }, at) => {
      const next = is[at]!;
      if (said === next.said) return true;
      if (time !== null && next.time !== null) return hasRunOn(time, next.time, seconds);
      return amount !== null && next.amount !== null && Math.abs(next.amount - amount) <= amount * MAY_MOVE;
    })
  );
}

const isAllThere = (before: string, now: string) => lettersOf(wordsOf(before)).every(word => wordsOf(now).has(word));
/** Of a dialog or a card. In a longer part of the page much may change that nobody pays for. */
const SHORT = 500;

const prices = (text: string) => readFigures(text).filter(({ amount }) => amount !== null);
export const areSamePrices = (before: string, now: string) => areSameFigures(prices(before), prices(now), 0);

function isSameBill(before: string, now: string, seconds: number): boolean {
  if (before.length > SHORT) return areSamePrices(before, now);
  return isAllThere(before, now) && areSameFigures(readFigures(before), readFigures(now), seconds);
}

/**
 * What a person agreed to is what stood there then. Where they pay, nothing beside it may have changed but what ticks;
 * otherwise the nearest words are often those of a page that saves what is written.
 */
export function isAsAgreed(
  before: Agreed,
  now: Agreed,
  { isPayment, isRef, seconds }: { isPayment: boolean; isRef: boolean; seconds: number },
): boolean {
  const hasFigures = (part: 'named' | 'row') =>
    areSameFigures(readFigures(before[part]), readFigures(now[part]), seconds);
  if (!isSameName(before.named, now.named) || !hasFigures('named') || !hasFigures('row')) return false;
  // The person may have filled in what was empty.
  const isFilledAlike = before.filled.every((value, at) => value === '' || value === now.filled[at]);
  if (!isFilledAlike) return false;
  if (isPayment && !(isAllThere(before.row, now.row) && isSameBill(before.bill, now.bill, seconds))) return false;
  return (isRef && !isPayment) || isSameRow(before.row, now);
}

const UNREAD = new Set(['SCRIPT', 'STYLE', 'TEMPLATE', 'NOSCRIPT', 'IFRAME', 'INPUT', 'TEXTAREA', 'SELECT']);
const TOLD_BY = ['aria-label', 'alt', 'title'];
const MAX_PIECES = 300;
const MAX_TEXT = 2_000;

/** As `textIn` of the fixed functions reads it in the page. */
function textIn(doc: LayoutDocument, root: number): string {
  const found: string[] = [];
  for (let at = root; at < doc.size && found.length < MAX_PIECES; at++) {
    if (at > root && doc.parent(at) < root) break;
    const text = doc.textValue(at);
    if (text.trim() !== '') found.push(text);
    found.push(...TOLD_BY.flatMap(name => doc.attribute(at, name) || []));
    const isWritten = ['', 'true', 'plaintext-only'].includes(doc.attribute(at, 'contenteditable') ?? 'false');
    if (!isWritten && !UNREAD.has(doc.nodeName(at).toUpperCase()) && !doc.isClosedTree(at)) continue;
    const closed = at;
    while (at + 1 < doc.size && doc.parent(at + 1) >= closed) at++;
  }
  return found.join(' ').slice(0, MAX_TEXT);
}

const PAGE = new Set(['', '#document', 'HTML', 'BODY']);

/** As `inspect` finds it in the page. */
function billAround(doc: LayoutDocument, from: number): string {
  const own = wordsOf(textIn(doc, from));
  for (let at = from; at >= 0; at = doc.parent(at)) {
    const text = textIn(doc, at);
    if (text.length === MAX_TEXT) break;
    if (prices(text).length > 0 && !wordsOf(text).isSubsetOf(own)) return text;
  }
  return '';
}

/**
 * Gives each of several elements of one name what tells it from the others: the words of its row. And to those by which one
 * pays, what is paid: the person may be asked before the press comes here.
 */
export function noteRows(refs: readonly SnapshotRef[], layout: DomLayout): void {
  for (const ref of refs) {
    const at = inAppBrowserOutOfBoundsOfNameV1(ref.name) === 'payment' ? layout.locate(ref.backendNodeId) : null;
    if (at) ref.bill = billAround(layout.docs[at.doc]!, at.index);
  }
  // "Pay 40 €" and "Pay 75 €" are one name: either price may change.
  for (const [group, named] of Map.groupBy(refs, ({ name }) => lettersOf(wordsOf(name)).join(' '))) {
    const found = named.flatMap(ref => {
      const at = layout.locate(ref.backendNodeId);
      return at ? [{ ref, doc: layout.docs[at.doc]!, at: at.index }] : [];
    });
    if (found.length < 2) continue;
    const held = new Map<LayoutDocument, Map<number, number>>();
    for (const { doc, at } of found) {
      const counts = held.get(doc) ?? new Map<number, number>();
      held.set(doc, counts);
      for (let one = at; one >= 0; one = doc.parent(one)) counts.set(one, (counts.get(one) ?? 0) + 1);
    }
    const names = new Map<string, number>();
    for (const { ref } of found) names.set(ref.name, (names.get(ref.name) ?? 0) + 1);
    for (const { ref, doc, at } of found) {
      const isInPage = (one: number) => !PAGE.has(doc.nodeName(one));
      let row = at;
      while (isInPage(doc.parent(row)) && held.get(doc)!.get(doc.parent(row)) === 1) row = doc.parent(row);
      let text = textIn(doc, row);
      const saysMore = () => !wordsOf(text).isSubsetOf(wordsOf(ref.name));
      // A row may hold it twice.
      while (names.get(ref.name)! > 1 && !saysMore() && isInPage(doc.parent(row))) {
        row = doc.parent(row);
        text = textIn(doc, row);
      }
      ref.row = { group, backendNodeId: doc.backendNodeId(row), text };
    }
  }
}

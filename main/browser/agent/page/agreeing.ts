/** Whether what a person has agreed to still stands there. */
import type { Near, Standing } from './comparing.ts';

/** What a yes holds for, beside the element itself. */
export interface Terms {
  /** The page's place in the history, which stays while only its address changes. */
  entry: string | null;
  url: string;
  /** When it was read, in milliseconds. */
  at: number;
  /** What stands in the fields of its form, or of the nearest part that has a text field. */
  fields: string[];
  /** The prices that belong to it, and the totals of the page. Null where nobody knows what was told. */
  bill: string | null;
  /** Where it was read to be asked about: the element, as the page knows it again. */
  thing?: Standing & Near;
  /** Nothing is written in any field of the page. */
  isBlank?: boolean;
}

export type Agreeing = ReturnType<typeof makeAgreeing>;

/** `price` and `longNumber` are patterns. */
export function makeAgreeing(price: string, longNumber: string) {
  /** An estimate, as of when a courier comes, is nothing to agree to. An hour behind a date is. */
  const ROUGHLY = '(?:\\d|(?:about|around|approx\\.?|ca\\.?|~|约|预计)\\s*|\\d\\s*[–-]\\s*)';
  const TIME = [
    '(?<!\\d)(?:\\d+\\s*(?::|h|hours?|std\\.?|stunden?|小时|m|mins?|minutes?|minuten?|分钟?)\\s*)+\\d+',
    `(?<!${ROUGHLY})\\d+\\s*(?:(?:s|secs?|seconds?|sek|sekunden?|mins?|minutes?|minuten?)\\b|秒|分钟?)`,
  ].join('|');
  const FIGURE = new RegExp(`(?<time>${TIME})(?!\\s*(?:ago|away|前))|(?<price>${price})|${longNumber}`, 'giu');
  const MAY_MOVE = 0.03;
  const LATE_S = 3;

  function readFigures(text: string) {
    return [...text.normalize('NFKC').matchAll(FIGURE)].map(([said, time, price = '']) => ({
      said: said.replace(/\s/g, ''),
      /** In the smallest unit that is told. */
      time: time === undefined ? null : time.match(/\d+/g)!.reduce((sum, part) => sum * 60 + Number(part), 0),
      currency: price.replace(/[\d\s.,'’]/g, ''),
      price: Number.parseFloat(
        price
          .replace(/[^\d.,'’]/g, '')
          .replace(/[.,'’](?=\d{3}(?!\d))/g, '')
          .replace(',', '.'),
      ),
    }));
  }

  /** Of a clock, up or down. "19:15" and "19:00" are two tables, unless just as many seconds have gone by. */
  function hasRunOn(was: number, is: number, seconds: number): boolean {
    const moved = Math.abs(is - was);
    const isRound = was % 5 === 0 && is % 5 === 0;
    const hasTicked = Math.abs(moved - seconds) <= (isRound ? 1 : LATE_S);
    return hasTicked || Math.abs(moved * 60 - seconds) <= 60;
  }

  /** Live prices move a little, and times by as long as the question was open. */
  function isSameBill(before: string, now: string, seconds: number): boolean {
    const [was, is] = [readFigures(before), readFigures(now)];
    return (
      was.length === is.length &&
      was.every(({ said, time, currency, price }, at) => {
        const next = is[at]!;
        if (said === next.said) return true;
        if (time !== null && next.time !== null) return hasRunOn(time, next.time, seconds);
        return next.currency === currency && Math.abs(next.price - price) <= price * MAY_MOVE;
      })
    );
  }

  /** A page that gives a draft an address of its own stays the same; who comes back to it is where they were. */
  const isSamePage = (before: Terms, now: Terms) =>
    before.url === now.url || (before.entry !== null && before.entry === now.entry);

  const isSamePrice = (before: Terms, now: Terms) =>
    before.bill === null || isSameBill(before.bill, now.bill ?? '', (now.at - before.at) / 1000);

  function areSameTerms(before: Terms, now: Terms): boolean {
    // The person may have filled in what was empty, and a list with a field in each row may have got another one.
    let next = 0;
    const isFilledAlike = before.fields.every(
      value => value === '' || (next = now.fields.indexOf(value, next) + 1) > 0,
    );
    return isSamePage(before, now) && isFilledAlike;
  }

  return { isSameBill, isSamePage, isSamePrice, areSameTerms };
}

/**
 * Whether an element is still the one that the assistant has read: pages fill their rows anew and keep the elements, and "Pay"
 * then pays another bill.
 */

/** Where an element's own words stand, as far as its page tells it from others. */
export interface Place {
  /** How far up lies what tells it from its like. */
  steps: number;
  /** One of several in a list. */
  isListed: boolean;
  /** Called after all that stands in it, such as a conversation. */
  isCard: boolean;
}

/** What is told of an element, then or now. */
export interface Standing {
  place: Place;
  called: string[];
  leadsTo: string;
  texts: string[];
  /** What the rows beside it say. */
  beside: string[][];
}

export type Comparing = ReturnType<typeof makeComparing>;

export function makeComparing() {
  /** As many texts as are read of a row. */
  const ROW = 20;
  /** What only tells how things stand, or since when. In other languages such a change costs one more look. */
  const PASSING = new RegExp(
    [
      '^(?:(?:(?:auto)?sav(?:ed|ing)|draft|loading|sending|sent|delivered|seen|read|unread|new|online|offline|away|active|last',
      'just|now|ago|at|am|pm|today|yesterday|tomorrow|secs?|seconds?|mins?|minutes?|hrs?|hours?|days?|weeks?|months?|years?',
      '(?:mon|tues?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?|jan|feb|mar|apr|may|jun|jul|aug|sept?|oct|nov|dec)(?: |$))+$',
      '^(?:刚刚|正在|自动|已?保存[中于]?|加载中?|已?发送中?|已?送达|已读|未读|在线|离线|昨天|今天|上午|下午|星期.|周.|秒|分钟?|小时|天|个?月|日|年|前| )+$',
      '(?:^| )typing(?: |$)|正在输入',
    ].join('|'),
    'u',
  );

  /** Counters tick: numbers tell something only where nothing else does. */
  const letters = (text: string) =>
    text
      .toLowerCase()
      .replace(/\p{N}[\p{N}.,:]*(?:[kmbhsd]\b)?|[\p{P}\p{S}\p{C}\s]/gu, ' ')
      .replace(/ +/g, ' ')
      .trim();
  const telling = (text: string) => (PASSING.test(letters(text)) ? '' : letters(text));
  const whole = (text: string) => text;

  type By = (text: string) => string;
  const isIn = (texts: readonly string[], text: string, by: By) => texts.some(one => by(one) === by(text));
  /** The first text of a row that no other one has, by its letters if they will do. */
  function tellingOf({ called, texts, beside }: Standing): { text: string; by: By } {
    for (const text of texts) {
      const by = [telling, whole].find(by => by(text) && !beside.some(row => isIn(row, text, by)));
      if (by) return { text, by };
    }
    return { text: texts.find(text => !called.includes(text)) ?? texts[0] ?? '', by: whole };
  }

  function isSame(then: Standing, now: Standing): boolean {
    if (then.leadsTo || now.leadsTo) return then.leadsTo === now.leadsTo;
    const { isListed, isCard } = then.place;
    const { text, by } = tellingOf(then);
    // In a card only what comes after the telling text may change.
    const name = ({ called }: Standing) => called.slice(0, isCard ? then.called.indexOf(text) + 1 : ROW).join(' ');
    const isCalled = letters(name(then)) ? letters(name(then)) === letters(name(now)) : name(then) === name(now);
    if (!isCalled) return false;
    // Where another one says the same by now, all that it said must still be there.
    if (isListed) {
      const isAlone = !now.beside.some(row => isIn(row, text, by));
      return (
        isIn(now.texts, text, by) &&
        (isAlone || then.texts.every(one => !telling(one) || isIn(now.texts, one, telling)))
      );
    }
    // It is another thing once something has come in the place of what has gone. In a long part a little always has.
    const isReplaced = (text: string, at: number) => {
      if (now.texts.includes(text)) return false;
      const before = then.texts.slice(0, at).findLast(one => now.texts.includes(one));
      const next = now.texts[(before === undefined ? -1 : now.texts.lastIndexOf(before)) + 1];
      return next !== undefined && !then.texts.includes(next);
    };
    return !then.texts.slice(0, 2).some(isReplaced) && then.texts.filter(isReplaced).length <= then.texts.length / 10;
  }

  return { ROW, letters, telling, isSame };
}

/**
 * Whether an element is still the one that the assistant has read: pages fill their rows anew and keep the elements, and "Pay"
 * then pays another bill.
 *
 * 1. A plain link is the same while it leads to the same address.
 * 2. One of several in a list is the same while its name and the words that tell its row still stand there, and one in a row
 *    without words while it has none. What decides about the row, or does away with it, means all that names it.
 * 3. One alone of its name is the same until something near it has come in the place of what has gone. Numbers and what only
 *    tells how things stand don't count, and for a press that binds nobody the nearest texts alone do.
 * 4. What has changed beside one alone may come round again, as slides and typed headlines do: whoever waits can tell.
 */

/** Where the words stand that tell an element from others. */
export interface Place {
  /** How far up. */
  steps: number;
  /** In its row of a list. */
  isListed: boolean;
  /** It is called after all that stands in it, such as a conversation. */
  isCard: boolean;
}

/** What is told of an element, then or now. */
export interface Standing {
  place: Place;
  called: string[];
  /** Of a plain link. */
  leadsTo: string;
  /** That its row begins with, if the page marks it as one. */
  title?: string;
  /** The first text of its row that stands on no button. */
  head?: string;
  /** The first of all. */
  start?: string;
  /** Of its row, or of the part around it, the nearest first. */
  texts: string[];
  /** Of those, what stands on no button. */
  free?: string[];
  /** What the rows beside it say. */
  beside: string[][];
  /** When it was read, in milliseconds. */
  at: number;
}

/** What counts for a press that binds nobody. It is read only once something has changed. */
export interface Near {
  /** What one reads right before pressing it. */
  nearest: string[];
  /** The titles of the part around it. */
  titles: string[];
  /** What stands between the last title above it and itself, with that. */
  close: string[];
  /** It stands on what has such a title, and means that, whatever else is told there. */
  isHeaded?: boolean;
}

/** Texts that have changed, each with what has come in its place. */
export type Changes = Readonly<Record<string, string>>;
export interface Moved {
  all: Changes;
  /** Those that count for a press that binds nobody. */
  near: Changes;
  /** A price has changed with it, a title with what it is about, or what it opens: the element now means that. */
  isSlide: boolean;
  /** Right above it stand a title and a price, which are as they were: whoever buys it there gets that. */
  isOffer: boolean;
}

export type Comparing = ReturnType<typeof makeComparing>;

/** `price` and `longNumber` are patterns. */
export function makeComparing(price: string, longNumber: string) {
  const PRICES = new RegExp(price, 'giu');
  const SEAT = '(?<![\\p{N}.,:])\\d{1,3}[A-HJL](?!\\p{L})';
  /** "45210 views" only counts, and "28195 Bremen", "#45210 is ready" or "Order 45210" names something. */
  const LONG = `(?!(?<![\\p{L}#][\\s#:.-]{0,2})\\p{N}{5,7} (?:\\p{Ll}{3,}s|people)(?!\\p{L}))${longNumber}`;
  const NUMBERS = new RegExp(`(${LONG}|${SEAT})|\\p{N}[\\p{N}.,:]*(?:[kmbhsdKMB]\\b)?`, 'gu');
  const TIME = /(?<!\d)(?:\d{1,2}:\d\d|\d{1,4}[./-]\d{1,2}[./-](?:\d{2,4})?|\d{1,2}月\d{1,2}[日号])(?!\d)/;
  const CLOCK = /^(\d{1,3}):([0-5]\d)$/;
  /** But for those behind a word or "#", and for times. */
  const COUNTS = new RegExp(
    `(${LONG}|(?<=[#№])\\p{N}+|${SEAT}|${TIME.source}|(?<=\\p{L}[\\s#.-]{0,2})\\p{N}+(?!\\p{N}|\\s*(?:\\p{L}|%)))|\\p{N}[\\p{N}.,:]*`,
    'gu',
  );
  const DATES = [
    'at|am|pm|today|yesterday|tomorrow|(?:mon|tues?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?',
    'jan|feb|mar|apr|may|jun|jul|aug|sept?|oct|nov|dec',
  ].join('|');
  const DAY = /^(?:mon|tues?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?$|^(?:周|星期).$/;
  /** Alone it may name something: a letter, a bill, or somebody. */
  const MONTH = /^(?:january|february|march|april|june|july|august|september|october|november|december)$/;
  const DATE = new RegExp(`^(?:(?:${DATES})(?: |$)|[月日号 ]|周.|星期.|上午|下午|[昨今明]天)*$`);
  const TYPING = /(?:^| )typing(?: |$)|正在输入/;
  /** Since when something is so, as in "Edited 4 min ago". */
  const AGE =
    /\b(?:(?:about|around|almost|over|less than|a few|an?|\d+(?!\d)) ?)*(?:[smhdw]|secs?|seconds?|mins?|minutes?|hrs?|hours?|days?|weeks?|months?|years?) ago\b|\bjust now\b|刚刚|\d+ ?(?:秒|分钟|小时|天|周|个月|年)前/gi;
  /** Of a ticket, or a call. */
  const SPAN = /^\p{N}+ (?:hours?|days?|weeks?|months?|years?)$/iu;
  const OUTCOMES =
    'running|building|deploying|passed|failed|finished|completed|done|ended|live|in progress|sync(?:ing|ed)|updat(?:ing|ed)';
  /** How something goes, or went: beside one alone it may be why that is pressed, as "Failed" is. */
  const OUTCOME = new RegExp(`^(?:${OUTCOMES})$`);
  /** What only tells how things stand, or since when. In other languages such a change costs one more look. */
  const PASSING = new RegExp(
    [
      '^(?:(?:(?:auto)?sav(?:ed|ing)|draft|loading|sending|sent|delivered|seen|read|unread|new|online|offline|away|active|last|of',
      'uploading|downloading|preparing|processing|connecting|connected|calling|waiting|pending|queued|charging|idle|ready',
      `${OUTCOMES}|left`,
      `just|now|ago|secs?|seconds?|mins?|minutes?|hrs?|hours?|days?|weeks?|months?|years?|${DATES})(?: |$))+$`,
      '^(?:刚刚|正在|自动|已?保存[中于]?|加载中?|已?发送中?|已?送达|已读|未读|在线|离线|昨天|今天|上午|下午|星期.|周.|秒|分钟?|小时|天|个?月|日|年|前| )+$',
      TYPING.source,
      '^(?:saving )?(?:(?:your|all|the) )?(?:answers|changes|edits|progress|work|draft|document|file|text|note|page|settings)(?: (?:is|are|was|were|has been|have been))?(?: saved)?$',
      '^(?:you (?:re|are|ve been|have been) )?(?:the )?(?:highest bidder|winning|outbid)$|^(?:fair warning|going (?:once|twice)|no reserve|reserve (?:not )?met)$',
      '^(?:your |the )?(?:order|courier|driver|rider|delivery|parcel|package) (?:is (?:on|being|nearby|almost|ready|here|at|two)|has (?:arrived|left|been accepted)) ?|^(?:您的)?(?:订单|骑手|司机|包裹|快递)(?:正在|已接单|已出发|已送达)',
    ].join('|'),
    'u',
  );
  /** How long something can still be taken back, as in "Cancel order 0:59". */
  const TICKS = /\W*(?:\bin )?(?:\b00?:\d\d|\b\d+ ?s(?:ec(?:ond)?s?)?)\b\W*/gi;
  /** They mean what stands there, also where a file is called "Draft" and nothing else tells of it. */
  const DOES_AWAY = /\b(?:cancel|clear|delete|discard|erase|remove|trash)\b|删除|移除|取消/i;
  /** They answer what somebody asks for, who may ask for something else next. */
  const DECIDES =
    /\b(?:accept|approve|allow|complete|confirm|decline|deny|grant|mark as \w+|merge|no|refund|reject|release|restore|revoke|sign(?! (?:in|out|up))|swap|verify|yes)\b|批准|同意|接受|拒绝|确认/i;
  const COULD_NAME = new RegExp(`^(?:draft|new|(?:${DATES}))$`);
  /** Of the arrows beside slides: they mean none of them, whatever it costs. */
  const PAGES = /^(?:(?:next|prev|previous)(?: \p{L}+)?|上一.{1,2}|下一.{1,2}|[‹›«»←→❮❯])$/iu;
  /** They open what the words beside them tell: where notices turn, that is another one by now. */
  const VERBS = 'browse|discover|explore|find out|learn|listen|open|read|see|show|view|visit|watch';
  const MORE = '(?:it|now|more|details?|info(?:rmation)?)(?: (?:now|details?|info(?:rmation)?))?';
  const OPENS = new RegExp(
    `^\\P{L}*(?:${VERBS}|(?:(?:${VERBS}) )?${MORE}|(?:查看|了解|阅读)?(?:更多|详情))\\P{L}*$`,
    'iu',
  );
  /** They can be taken back, and mean whatever has that name: an auction that one watches has another bid by now. */
  const MARKS =
    /^\P{L}*(?:un)?(?:watch|follow|star|pin|mute|like|play|pause|save|edit|call|message|more|options|actions|menu)(?!\p{L})|^(?:取消)?(?:关注|收藏|播放|点赞|静音|置顶|分享|编辑|更多)/iu;
  /** They mean what the title above them names, however it goes on just now. */
  const RUNS =
    /^\P{L}*(?:stop(?: (?:generating|recording|sharing|playback))?|(?:leave|hang up)(?: (?:call|meeting|room))?|raise hand|refresh|停止|挂断|举手|刷新)\P{L}*$/iu;
  /** Below several lines they show more of them. */
  const LENGTHENS = /^\P{L}*(?:(?:(?:show|see|view|load|read) )?more|(?:查看|加载)?更多)\P{L}*$/iu;
  /** Whichever of them stands there by now. */
  const MEANS_ALL = /^(?:\p{L}+ )?all(?!\p{L})|^(?:查看|显示)?(?:全部|所有)/iu;
  /** These drive the player itself, or belong to the whole site, whatever stands beside them by now. */
  const GENERAL = new RegExp(
    [
      '^(?:(?:forward|rewind|back|skip) \\d+ ?s(?:ec(?:ond)?s?)?|\\d(?:\\.\\d+)? ?[x×]|sleep timer|pause|(?:un)?mute|volume|lyrics|settings|theat(?:re|er) mode|(?:exit )?full ?screen',
      '暂停|(?:取消)?静音|音量|歌词|设置|影院模式|(?:退出)?全屏',
      '(?:(?:show|open|play) )?queue|(?:(?:en|dis)able )?(?:shuffle|repeat)|subtitles|captions|cast|mini ?player|播放队列|随机播放|循环播放|字幕|投屏',
      'go to (?:first|last) slide|(?:next|previous) (?:slide|page|photo|picture|image|banner|item)s?|[上下]一[张页頁]',
      '(?:(?:open|main) )?menu|search|sign in|log ?in|help|home|language|登录|菜单|搜索|帮助|首页)(?: ?\\(.{1,9}\\))?$',
    ].join('|'),
    'iu',
  );
  /** At either end of its slides the same arrow is called otherwise. */
  const TURNS = [/^(?:previous|go to last) slide$/i, /^(?:next|go to first) slide$/i];
  /** Texts that change first of all when something else stands there. */
  const NEAREST = 2;
  const LATE_S = 3;
  const MAY_MOVE = 0.03;
  /** In a long part a little always has changed. */
  const LITTLE = 0.1;

  const tidy = (text: string) => text.replace(/[\p{P}\p{S}\p{C}\s]+/gu, ' ').trim();
  /** Counters tick: numbers tell something only where they are long, name a seat, or nothing else does. */
  const letters = (text: string) =>
    tidy(
      text
        .replace(PRICES, ' ')
        .replace(NUMBERS, (_, name?: string) => name?.replace(/[\s-]/g, '') ?? ' ')
        .toLowerCase(),
    );
  const telling = (text: string) => {
    const said = letters(text.replace(AGE, ' '));
    return PASSING.test(said) ? '' : said;
  };
  /** What only counts something there may change, as in "2 rooms (7)". */
  const whole = (text: string) => text.replace(/\(\s*\p{N}[\p{N}.,]*[km]?\s*\)/giu, '').trim();
  /** With the numbers that name something: "Order 17" and "18:05" do, "4 seats left", "45 %" and "40 €" only count. */
  function naming(told: string): string {
    const text = told.replace(AGE, ' ');
    const said = letters(text);
    if (said !== '' && DATE.test(said)) return /\p{N}/u.test(text) || DAY.test(said) ? whole(text) : '';
    if (PASSING.test(said)) return SPAN.test(text) ? whole(text) : '';
    if (said === '' && TIME.test(text)) return whole(text);
    return tidy(text.replace(PRICES, ' ').replace(COUNTS, (_, name?: string) => name ?? ' ')).toLowerCase();
  }
  const pricesIn = (texts: readonly string[]) => texts.flatMap(text => text.match(PRICES) ?? []).join();

  type By = (text: string) => string;
  interface Telling {
    text: string;
    isSaidIn(row: readonly string[]): boolean;
  }
  const isIn = (texts: readonly string[], text: string, by: By) => texts.some(one => by(one) === by(text));

  const passes = (text: string) => PASSING.test(letters(text));
  /** "4 min ago" and "4 new" stand in the next row by and by. A clock's time, and a date, stay where they are. */
  const drifts = (text: string) =>
    /^\p{N}+ ?[smhdw]$/iu.test(text) ||
    text.search(AGE) >= 0 ||
    (/\p{N}/u.test(text) && passes(text) && !TIME.test(text) && !DATE.test(letters(text)) && !SPAN.test(text));

  /** What a row begins with may be pressed itself, as a person's name. "Follow" names nobody, also where all others are followed. */
  const isNamedSo = ({ place, called, start = '', beside }: Standing) =>
    !place.isCard && beside.length > 0 && naming(start) !== '' && called.includes(start);
  /** What tells a row: its title, the name that is pressed there, or as many of its first texts as no other row has together. */
  function findTelling(then: Standing): Telling {
    const { place, called, title = '', head = '', start = '', texts, beside } = then;
    const tell = (text: string, by: By): Telling => ({ text, isSaidIn: row => isIn(row, text, by) });
    // A list may be called "Done".
    if (letters(title) && !beside.some(row => isIn(row, title, letters))) return tell(title, letters);
    if (isNamedSo(then) && !beside.some(row => isIn(row, start, naming))) return tell(start, naming);
    // Names come before what is told of them: a "Red, M" that is the last one isn't told by that.
    const isName = (text: string) => naming(text) !== '' && (place.isCard || !called.includes(text));
    const named = texts.filter(isName);
    for (let most = 1; most <= named.length; most++) {
      // What it begins with names it, too: somebody else may have the same to say.
      const first = [...named.slice(0, most), ...(isName(head) ? [head] : [])];
      // Rooms on one floor are told by their seats, but "9 songs" alone names no playlist.
      for (const by of most > 1 ? [naming, whole] : [naming]) {
        const isSaidIn = (row: readonly string[]) => first.every(text => isIn(row, text, by));
        if (!beside.some(isSaidIn)) return { text: named[most - 1]!, isSaidIn };
      }
    }
    // Of two bills from one shop the price is all that tells.
    if (named.length > 0 && !beside.some(row => isTwin(then, row))) {
      return { text: named[0]!, isSaidIn: row => isTwin(then, row) };
    }
    // How it stands tells a row only where nothing else does: it may be called "Live".
    const isTelling = (text: string) =>
      whole(text) !== '' && !drifts(text) && !beside.some(row => isIn(row, text, whole));
    return tell(texts.find(isTelling) ?? texts[0] ?? '', whole);
  }
  const found = new WeakMap<Standing, ReturnType<typeof findTelling>>();
  /** Found once for all that it is compared with. */
  function tellingOf(then: Standing) {
    const known = found.get(then) ?? findTelling(then);
    found.set(then, known);
    return known;
  }
  /** "Ann, away" may be online by now. Another span or day may be what it does: "Ban for 1 hour". */
  const isState = (text: string) => passes(text) && !/\p{N}/u.test(text) && !DATE.test(letters(text));
  function lasting(called: readonly string[], isPassed: boolean): string {
    const told = called.filter(text => !isPassed || !passes(text));
    return (told.length > 0 ? told : called).join(' ');
  }
  /** "1 reply" becomes "2 replies", and "Skip in 2" becomes "Skip". */
  function counting(text: string): string {
    const said = letters(text.replace(/(?<!pay) in \d+ ?(?:s|secs?|seconds?)?$/i, ''));
    return /^(?:(?:show|view|see|load|read) )?\d/i.test(text) ? said.replace(/(?:i?es?|ys?|s)(?= |$)/g, '') : said;
  }
  /** On what is no card a state may be what it does, as in "Mark as read", unless somebody is typing. */
  function isSameName(then: readonly string[], now: readonly string[], isCard: boolean): boolean {
    const changed = [
      ...then.filter(text => !isIn(now, text, letters)),
      ...now.filter(text => !isIn(then, text, letters)),
    ];
    const isStanding = isCard && !DOES_AWAY.test(then.join(' '));
    const isPassed = changed.some(text => (isStanding ? isState(text) : TYPING.test(letters(text))));
    const [was, is] = [lasting(then, isPassed), lasting(now, isPassed)];
    // "♥ 3" is called after its sign, and "19:30" after its numbers.
    // "Delete 2 photos" means these two.
    const by =
      !isCard && DOES_AWAY.test(was)
        ? (text: string) => whole(text.replace(TICKS, ' '))
        : letters(was)
          ? counting
          : /\p{So}/u.test(was)
            ? (text: string) => text.replace(NUMBERS, '')
            : whole;
    return by(was) === by(is) || TURNS.some(one => one.test(was) && one.test(is));
  }
  function isSameRow(then: Standing, now: Standing): boolean {
    const { text, isSaidIn } = tellingOf(then);
    const { isCard } = then.place;
    if (!isCard && !isSameName(then.called, now.called, isCard)) return false;
    // What several cards begin with may be what they do.
    const begins = isCard ? then.called.slice(0, then.called.indexOf(text)) : [];
    const isShared = (one: string) => letters(one) !== '' && then.beside.some(row => isIn(row, one, letters));
    if (begins.some(one => isShared(one) && !passes(one) && !isIn(now.called, one, letters))) return false;
    // "Bid €430" stands between others of its kind.
    if (then.texts.length === 0) return now.texts.length === 0 && pricesIn(then.called) === pricesIn(now.called);
    const isThere = isSaidIn(now.texts);
    if (text === then.title && passes(text)) {
      // A list "Done" keeps its name while its cards go, and an order its things once it is delivered.
      const isTold = (one: string) => one !== text && !then.called.includes(one) && naming(one) !== '';
      const told = then.texts.filter(isTold);
      const left = told.filter(one => isIn(now.texts, one, naming));
      const isOther = told.length > 0 && left.length === 0 && now.texts.some(isTold);
      if (isThere ? isOther : left.length < told.length || told.length === 0) return false;
      const isElsewhere = (row: string[]) => isIn(row, text, letters) || told.every(one => isIn(row, one, naming));
      if (!isThere) return !now.beside.some(isElsewhere);
    } else if (!isThere) return false;
    const gone = weighGone(then, now.texts, clock => isClockIn(now, clock, now.at - then.at));
    if (now.beside.some(isSaidIn)) {
      // Of two that are told alike it is the one that says all the rest, too.
      const twins = ({ beside }: Standing) => beside.filter(row => isTwin(then, row)).length;
      return gone === 0 && twins(now) <= twins(then);
    }
    // Nothing has come there: the cards of a list may all be done.
    if (weighGone(now, then.texts) === 0) return true;
    const name = then.called.join(' ');
    // The same person may have another mail there, or ask for something else.
    if (DOES_AWAY.test(name) || DECIDES.test(name)) return gone === 0;
    // One text may tell how it stands by now, and two beside a name: that somebody has taken it, and has begun.
    const isAnyway = isCard || (text === then.start && isNamedSo(then)) || OPENS.test(name) || MARKS.test(name);
    return isAnyway || gone <= (DATE.test(letters(text)) ? 1 : 2);
  }
  /**
   * "2:34" beside who waits is "2:39" five seconds later, but "9:15" is another hour than "9:00". A new line in a chat was written just
   * now.
   */
  function isClockIn({ texts, at }: Standing, clock: string, passed: number): boolean {
    const secondsOf = (text: string) => {
      const [, minutes, rest] = CLOCK.exec(text.trim()) ?? [];
      return Number(minutes) * 60 + Number(rest);
    };
    const was = secondsOf(clock);
    const time = new Date(at).getHours() * 60 + new Date(at).getMinutes();
    return texts.map(secondsOf).some(is => {
      const hasRun = Math.abs(Math.abs(is - was) - passed / 1000) <= LATE_S && (was % 5 > 0 || is % 5 > 0);
      return hasRun || (was >= 0 && is !== was && time - is >= 0 && time - is <= 1);
    });
  }
  const sortedPrices = (texts: readonly string[]) => texts.flatMap(text => text.match(PRICES) ?? []).sort();
  /** Live ones move a little. */
  function areSamePrices(then: string[], now: string[], mayMove: number): boolean {
    const figureOf = (price: string) => Number(price.replace(/\D/g, ''));
    const isSame = (was: string, is: string) =>
      was === is || Math.abs(figureOf(is) - figureOf(was)) < figureOf(was) * mayMove;
    return then.length === now.length && then.every((price, at) => isSame(price, now[at]!));
  }
  /**
   * What has a number is a day, an order or a sum, and hardly ever how it stands: with that another one of the same person, or shop, has
   * come in its place.
   */
  const weigh = (text: string) =>
    /\p{N}/u.test(naming(text)) || DATE.test(letters(text)) || MONTH.test(letters(text)) ? 3 : 1;
  /** How much of what names something in its row another one doesn't say. */
  function weighGone(
    { texts, free = texts }: Standing,
    row: readonly string[],
    mayGo?: (text: string) => boolean,
  ): number {
    const gone = free.filter(text => naming(text) && !isIn(row, text, naming) && !mayGo?.(text));
    const isPriced = areSamePrices(sortedPrices(texts), sortedPrices(row), mayGo ? MAY_MOVE : 0);
    return gone.reduce((sum, text) => sum + weigh(text), isPriced ? 0 : 2);
  }
  const isTwin = (then: Standing, row: readonly string[]) => weighGone(then, row) === 0;

  /** The texts around it, each with what has come in its place. */
  function changes(then: Standing, now: Standing): { text: string; come: string | null }[] {
    const isAway = DOES_AWAY.test(then.called.join(' '));
    const tell = (text: string) => {
      const said = letters(text);
      return OUTCOME.test(said) || (isAway && COULD_NAME.test(said)) ? said : telling(text);
    };
    const [was, is] = [then, now].map(({ texts }) => texts.map(tell).filter(Boolean)) as [string[], string[]];
    return was.map((text, at) => {
      if (is.includes(text)) return { text, come: null };
      const before = was.slice(0, at).findLast(one => is.includes(one));
      const next = is[before === undefined ? 0 : is.lastIndexOf(before) + 1];
      const isOther = next !== undefined && !was.includes(next);
      return { text, come: isOther ? next : null };
    });
  }

  /** Alone of its name, it may only have another text beside it by now. */
  const isAlike = (then: Standing, now: Standing) =>
    !then.leadsTo && !now.leadsTo && !then.place.isListed && isSameName(then.called, now.called, then.place.isCard);

  return {
    letters,
    telling,
    naming,
    isTwin,
    isAlike,
    isSame(then: Standing, now: Standing): boolean {
      if (then.leadsTo || now.leadsTo) return then.leadsTo === now.leadsTo;
      if (then.place.isListed) return isSameRow(then, now);
      if (!isSameName(then.called, now.called, then.place.isCard)) return false;
      if (GENERAL.test(then.called.join(' '))) return true;
      const all = changes(then, now);
      const changed = all.filter(({ come }) => come !== null);
      const last = all.filter(({ text }) => !PASSING.test(text))[NEAREST - 1];
      const nearest = last ? all.slice(0, all.indexOf(last) + 1) : all;
      return nearest.every(({ come }) => come === null) && changed.length <= all.length * LITTLE;
    },
    /** "Order 17" is cancelled whether it waits or is being packed. */
    isNumbered(then: Standing & Near, now: Near): boolean {
      const name = letters(then.called.join(' '));
      const isNumber = (text: string) =>
        /\p{N}/u.test(naming(text)) &&
        letters(text) !== '' &&
        name.includes(letters(text)) &&
        isIn(now.close, text, naming);
      return (
        DOES_AWAY.test(name) &&
        then.titles.some(title => then.close.includes(title) && isNumber(title)) &&
        pricesIn(then.close) === pricesIn(now.close)
      );
    },
    /**
     * Of one that isn't the same: what has changed beside it. Null where it has become another thing, whatever comes there. What has
     * changed together with the title above it is the next slide's, which has a button of its own.
     */
    movedTo(then: Standing & Near, now: Standing & Near): Moved | null {
      if (then.place.isListed) return null;
      const [nearest, titles] = [then.nearest, then.titles].map(texts => texts.map(telling)) as [string[], string[]];
      const all = changes(then, now).filter(({ come }) => come !== null);
      const isPriced = pricesIn(then.nearest) !== pricesIn(now.nearest);
      const titled = all.filter(({ text }) => titles.includes(text));
      const told = (some: typeof all) => Object.fromEntries(some.map(({ text, come }) => [text, come!]));
      const isSlideOwn = titled.length > 0 || all.some(({ text }) => nearest.includes(text));
      if (!isAlike(then, now)) {
        return isSlideOwn ? { all: told(all), near: told(all), isSlide: true, isOffer: false } : null;
      }
      const name = then.called.join(' ');
      const isStill = (then.isHeaded || RUNS.test(name)) && titled.length === 0 && !isPriced;
      // An answer that is being written is still the same one.
      const hasGrown = ({ text, come }: (typeof all)[0]) => text.includes(' ') && come!.startsWith(text);
      const isNear = (one: (typeof all)[0]) =>
        !OUTCOME.test(one.text) && !hasGrown(one) && (nearest.includes(one.text) || titles.includes(one.text));
      const near = isStill ? [] : all.filter(isNear);
      const isRenamed = titled.length > 0 && (then.isHeaded || near.length > titled.length);
      // Many write their titles as plain text, which changes together with what stands below it.
      const isOther = !MEANS_ALL.test(name) && near.length > 1 && near.length === nearest.filter(Boolean).length;
      const isOpened = OPENS.test(name) && (near.length === 1 || !LENGTHENS.test(name));
      const isSlide = (isPriced || isRenamed || isOther || isOpened) && !PAGES.test(name);
      const price = pricesIn(then.close);
      const close = then.close.map(telling);
      const isOffer =
        titles.some(title => close.includes(title)) &&
        !all.some(({ text }) => close.includes(text)) &&
        price !== '' &&
        price === pricesIn(now.close);
      return { all: told(all), near: told(near), isSlide, isOffer };
    },
  };
}

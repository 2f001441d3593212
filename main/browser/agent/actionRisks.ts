/** What an input would set off, by what it lands on. */
import {
  inAppBrowserOutOfBoundsOfNameV1,
  MESSAGES,
  OUT_OF_BOUNDS_WORDS,
  type OutOfBounds,
  stricter,
} from '../../../core-contracts/browser/actionRisk.ts';
import { PRICE } from './figures.ts';
import type { InspectFacts } from './pageAccess.ts';

/** Alone on a button it is what the button does. "Order by date", "Book list" and "Reserve price" bind nobody. */
const ORDERS_ALONE = `(?:the )?(?:i['’]ll )?(?:order|book|reserve|rent|bid|sell|withdraw|(?:(?:full|partial) )*refund|(?:add )?(?:a )?tip|${PRICE} tip|(?:tip|offer|give|get|add)(?: for)? ${PRICE})(?: button)?`;
const ORDERS = [
  '(?:(?:pre-?)?order|book|reserve|bid|bet|rent|hire|renew) (?:now|today|here|online|this|it|an? [a-z]{2,}|my|your|for \\d|tickets?|rooms?|tables?|seats?|flights?|hotels?)',
  `(?:order|book|reserve|bid|bet|rent|sell|refund|withdraw)\\W{1,3}(?:for )?${PRICE}`,
  '(?:sell|bid|bet|stake) (?:all|max|now|\\p{Sc}? ?\\d)[^ ]*|close positions?|request now|(?:request|schedule) (?:(?:a|the|my) )?ride|request (?:pickup|trip)|(?:slide|swipe) to (?:pay|buy|order|book|bid|request|confirm|accept)',
  `(?:join|get it|unlock|upgrade|continue|renew) for ${PRICE}`,
  'request to book|instant book|pre-?order|(?<!to )check\\s?out',
  '(?:leave|set) (?:(?:my|your|the|an?) )?(?:(?:max(?:imum)?|absentee|auto|proxy)[ -]?)?bid',
  '(?:quick|raise|increase|(?:1|one)-click) (?:(?:my|your|the) )?(?:bid|offer|order)|accept (?:(?:the|this|an?|their) )?offer|issue (?:(?:an?|the|full|partial) )*refund',
].join('|');
const ORDERS_ZH =
  '(?<!去)结算|结账|抢购|抢票|秒杀|订票|订房|认购|申购|卖出|立即(?:预约|租)|同意退款|(?<!我的|取消)(?:预订|预定|订购|出价|竞价|提现)(?!须知|记录|历史|说明|规则|详情|政策|单)';
/** Behind it stands what is offered there, such as the "Comfort" of a taxi, and not what only tells of an order. */
const ORDERS_BY_NAME =
  /^\W*(?:request|order|book|reserve|rent|hire) (?!(?:by|details?|history|status|summary|number|info\w*|invoices?|refunds?|returns?|changes?|track\w*|updates?|confirmation|total|date|notes?|list|club|value|price|time|more|an?)\b)/i;
const ORDERS_BESIDE_PRICE = /^\W*(?:request|hire|renew(?: (?:now|plan|subscription|membership|domain))?)\W*$/i;
/** Below such words a price alone does what they say, such as "€2" below "Tip Ana". */
const GIVES = new RegExp(
  [
    '^\\W*tip\\b(?! (?:of|from)\\b|\\W*[:–—-])|\\b(?:an?|your|to|the) tip\\b(?!\\W*[:–—-])|\\bdonat(?:e|ion)\\b|\\btop[ -]?up\\b|\\bbid\\b',
    // What follows there tells how one may pay: "Pay per night", "Pay monthly".
    '(?:^\\W*|\\b(?:like|want) to )(?:give|pay)\\b(?! (?:later|at|in|on|over|with|when|less|nothing|per|by(?! (?:the )?(?:\\d|(?:mon|tue|wed|thu|fri|sat|sun|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec|today|tomorrow)))|as|through|via|using|after|upon|from|(?:month|week|dai|year|annual|quarter|secure|safe|easi|quick|direct|full|part|instant|simp|separate|equal)ly|(?<=give )your (?:home|room|garden|skin|car|kitchen))\\b)',
    '打赏|小费|捐[款赠助]|充值|(?:付款|支付)(?!后|宝|方式)(?<!(?:到|支持|货到|到店|可|分期|后)(?:付款|支付))|缴费|出价|竞价',
  ].join('|'),
  'im',
);
/** On a button they bind; a link of these words only leads to where one may, and a field of them waits for text. */
const INVITES: readonly (readonly [OutOfBounds, RegExp])[] = [
  ['payment', new RegExp(`${ORDERS_ZH}|\\b(?:${ORDERS})(?!\\w)|^\\W*?${ORDERS_ALONE}\\W*$`, 'iu')],
  ['publish', /回复|评论|开播|开始直播|\b(?:reply|comment|go live|say (?:hello|hi))\b/i],
  [
    'submit_form',
    /注册|\b(?:apply(?=\W*$| (?:now|today|for|here|online|as|by|leave|on|with|to (?!all|page|selection)))|register|sign up)\b/i,
  ],
];

const strictest = (...all: (OutOfBounds | null)[]) => all.reduce(stricter, null);

/** By the words alone, as those of a button. */
function outOfBoundsOfName(name = '', facts: InspectFacts | null = null): OutOfBounds | null {
  const invites = INVITES.find(([, words]) => words.test(name))?.[0] ?? null;
  const isOrder = (facts?.isNamed && ORDERS_BY_NAME.test(name)) || (facts?.isPriced && ORDERS_BESIDE_PRICE.test(name));
  return strictest(inAppBrowserOutOfBoundsOfNameV1(name), invites, isOrder ? 'payment' : null);
}

/** What a yes agrees to counts by its first words: "Delete this post?" posts nothing. */
const outOfBoundsOfAsked = (asked: string): OutOfBounds | null =>
  [...OUT_OF_BOUNDS_WORDS, ...INVITES].find(([, words]) => words.exec(asked)?.index === 0)?.[0] ?? null;

/** The category to ask for; null when nothing is to be asked, or the person has allowed as much. */
export function needsConfirmation(category: OutOfBounds | null, confirmed: OutOfBounds | null): OutOfBounds | null {
  if (!category) return null;
  return confirmed && stricter(category, confirmed) === confirmed ? null : category;
}

export function formOutOfBounds(facts: InspectFacts | null): OutOfBounds | null {
  if (!facts) return null;
  return strictest(
    facts.payment ? 'payment' : null,
    facts.posting ? 'publish' : null,
    facts.personal ? 'submit_form' : null,
  );
}

/** Enter in a field presses the first button of its form. "Save" there asks nothing by its own words alone. */
export function enterOutOfBounds(facts: InspectFacts | null): OutOfBounds | null {
  const named = outOfBoundsOfName(facts?.submits);
  // Chats have no form: a script sends what is written.
  const isChat = facts && !facts.inForm && facts.isFilled && MESSAGES.test(`${facts.words} ${facts.hint}`);
  return strictest(isChat ? 'publish' : null, formOutOfBounds(facts), named === 'submit_form' ? null : named);
}

/** "Reply" opens a field before it sends what is written there. */
export function onlyBegins({ editable, words, told, now }: InspectFacts): boolean {
  const said = `${words} ${told}`;
  return !editable && now?.isBlank === true && MESSAGES.test(said) && inAppBrowserOutOfBoundsOfNameV1(said) === null;
}

/** Many chats draw an arrow or a paper plane there, and "Save" puts what was edited into the thread. What does something else has a name. */
const SENDS = /^\P{L}*(?:(?:(?:chat|say|go|enter|ok|save(?: changes)?|update|done)(?!\p{L})|保存|更新|完成)\P{L}*)?$/iu;
const sendsBeside = ({ leadsTo, editable, beside, words, told }: InspectFacts) =>
  !leadsTo &&
  !editable &&
  ((MESSAGES.test(beside) && SENDS.test(words) && SENDS.test(told)) ||
    (/mail|邮箱/i.test(beside) && /\binvite\b|邀请/i.test(words)));

export function clickOutOfBounds(facts: InspectFacts | null, name: string): OutOfBounds | null {
  // What is chosen there asks by itself.
  if (facts?.opensMenu) return facts.isFile ? 'upload' : null;
  const byWords = (words: string | undefined) => {
    // Elsewhere it may send what somebody applies for a job with.
    if (facts?.isSetting && /^\W*apply\W*$/i.test(words ?? '')) return null;
    const onlyInvites = facts?.leadsTo || facts?.editable;
    const category = onlyInvites ? inAppBrowserOutOfBoundsOfNameV1(words) : outOfBoundsOfName(words, facts);
    // How somebody would pay is only chosen there.
    return category === 'payment' && facts?.isChoice ? null : category;
  };
  const named = strictest(byWords(name), ...(facts?.asked.split('\n') ?? []).map(outOfBoundsOfAsked));
  const category = strictest(
    facts?.isFile ? 'upload' : null,
    facts?.download ? 'download' : null,
    facts?.isSubmit ? formOutOfBounds(facts) : null,
    facts && sendsBeside(facts) ? 'publish' : null,
    facts && !facts.leadsTo && !facts.isChoice && GIVES.test(facts.above) ? 'payment' : null,
    byWords(facts?.words),
    byWords(facts?.told),
    named,
  );
  // "Save" on what sends no form asks nothing by its own words alone.
  if (category === 'submit_form' && facts && !facts.isSubmit && named === null) return null;
  return category;
}

/** What fills a basket, what decides about something or does away with it, and what only answers the words beside it. */
const WEIGHTY = new RegExp(
  [
    '\\bto (?:\\w+ )?(?:cart|basket|bag|trolley)\\b|^\\W*(?:add|assign|complete|grant|mark as \\w+|merge|release|resolve|restore|sign|swap|take|verify|yes|no|ok(?:ay)?|true|false|(?:dis)?agree|claim|redeem|select|choose|retry|(?:(?:buy|call|order|pay|send|submit|try) )?again|resend)\\W*$|^\\W*(?:view|(?:learn|read) more|shop now)\\W*$|^(?:是|否|好的?|确定|查看)$|[加放]入购物[车袋]|加购',
    '\\b(?:accept|allow|approve|archive|block|cancel|clear|decline|delete|deny|discard|erase|follow|invite|reject|remove|sell|unsubscribe|vote)\\b',
    '删除|移除|清空|批准|拒绝|接受|取消|关注|邀请|投票',
  ].join('|'),
  'i',
);
/** It asks, but binds nobody to what moves beside it. */
const JOINS = /注册|\b(?:register|sign up)\b/i;
/** "Confirm" is no word of paying, and the last button of many a booking. */
export const isPaid = (category: OutOfBounds, { isPriced, words }: InspectFacts) =>
  category === 'payment' || (category === 'submit_form' && isPriced && /确认|\bconfirm\b/i.test(words));
/** Whoever buys, sends, confirms or deletes means all that stands around the button, also where the page moves that by itself. */
export function isLight(category: OutOfBounds | null, facts: InspectFacts | null, name: string): boolean {
  const isSaid = (by: RegExp) => [facts?.words, facts?.told, name].some(words => by.test(words ?? ''));
  const isFile = category === 'download' || category === 'upload';
  return (category === null || isFile || (category === 'submit_form' && isSaid(JOINS))) && !isSaid(WEIGHTY);
}

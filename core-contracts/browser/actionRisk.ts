/** Which of the assistant's actions in a browser ask the person first, and what an action is called. */
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import type {
  IN_APP_BROWSER_CURSOR_KINDS,
  IN_APP_BROWSER_OUT_OF_BOUNDS,
  IN_APP_BROWSER_SENSITIVE_FIELDS,
} from '../run-step-facts/browser/browserAction.ts';
import { IN_APP_BROWSER_V1_LIMITS, InAppBrowserFactUrlV1 } from './actionRecords.ts';

export type OutOfBounds = (typeof IN_APP_BROWSER_OUT_OF_BOUNDS)[number];
export type SensitiveField = (typeof IN_APP_BROWSER_SENSITIVE_FIELDS)[number];

export const IN_APP_BROWSER_ACTING_TOOLS_V1 = [
  'browser.click',
  'browser.type',
  'browser.select_option',
  'browser.press_key',
] as const;
/** Every tool acts by itself unless something below asks for the person. */
export const IN_APP_BROWSER_TOOL_RISK_V1: Readonly<Record<string, 'auto'>> = Object.freeze({});

/** What binds whoever presses it, as shops, booking sites and banks write it. "Order history" and "My bookings" bind nobody. */
const ORDERS = [
  '(?:complete|confirm|finish|finali[sz]e|submit|send|make|place|authori[sz]e|approve)(?: and \\w+)? (?:(?:an?|my|your|the|this) )?(?:pre-?)?(?:order|booking|reservation|purchase|payments?|bid|bet|offer|trade|deposit|transfer)',
  '(?:start|begin) (?:(?:my|your|the) )?(?:\\S+ )?(?:trial|subscription|membership)',
  'top up|(?:add|send|withdraw|deposit) (?:funds|money|cash)|standing order',
].join('|');
const ORDERS_ZH = '(?:提交|确认)订单|确认收货|买单|缴费|还款|汇款|续费|捐款|捐赠|打赏|拍下|开通会员|立即开通';

/** What is written in a field of these words is sent with Enter. A button of them may only open such a field. */
export const MESSAGES = /(?<!搜索)消息|私信|回复|评论|\b(?:message|reply|comment)\b/i;

/** Whole words of the languages in which people here shop and write most, after Chinese and English. */
const inOthers = (words: string, asian: string) => new RegExp(`(?<!\\p{L})(?:${words})(?!\\p{L})|${asian}`, 'iu');
const PAYS_IN_OTHERS = inOthers(
  [
    'kaufen|bestellen|bezahlen|spenden|überweisen|kopen|betalen',
    'achete[rz]|paye[rz]|commandez|(?:passer|valider|confirmer) (?:la |ma |votre )?commande|comprar|compra (?:ya|ahora|ora)|pagar|pedir ahora|finalizar (?:la |o )?(?:compra|pedido)|donar|doar',
    'acquista|paga|ordina|dona|kup|kupuję|zapłać|zamów|zamawiam|satın al|öde|купить|оплатить|заказать|перевести',
  ].join('|'),
  '購買|結帳|下單|儲值|轉[帳賬]|訂購|購入|支払|注文(?!履歴)|送金|구매|결제|주문하기|송금',
);
const SENDS_IN_OTHERS = inOthers(
  [
    'senden|absenden|abschicken|veröffentlichen|teilen|verzenden|versturen|delen',
    'envoye[rz]|publier|publiez|partage[rz]|enviar|publicar|compartir|compartilhar|invia|pubblica|condividi',
    'wyślij|opublikuj|gönder|paylaş|отправить|опубликовать|поделиться',
  ].join('|'),
  '發送|發[佈布]|發表|送信|投稿|보내기|게시하기',
);

/**
 * English words count as whole words: "display" pays for nothing. Words that invite as often as they bind, such as "Book now",
 * are not among them: only who sees the page can tell a link to the offers from the button that takes one.
 * The words of this table and of the next are assumed.
 */
export const OUT_OF_BOUNDS_WORDS: readonly (readonly [OutOfBounds, RegExp])[] = [
  [
    'payment',
    new RegExp(
      `支付|付款|购买|下单|充值|转账|${ORDERS_ZH}|\\b(?<!^new )(?:pay|payment(?! (?:history|methods?|options?|details|settings))|buy|purchase|subscribe|donate|transfer|${ORDERS})(?!\\w)`,
      'i',
    ),
  ],
  ['payment', PAYS_IN_OTHERS],
  [
    'publish',
    /发送|发布|发表|分享|\b(?<!^new |\bby |\b(?:show|view|see|read|open|latest|next|previous|\d new) )(?:send|publish|post|share|tweet)\b/i,
  ],
  ['publish', SENDS_IN_OTHERS],
  ['upload', /上传|选择文件|\b(?:upload|choose (?:a )?files?|attach)\b/i],
  ['download', /下载|导出|\b(?:download|export)\b/i],
  // Nobody gets a deleted account back. "Save" mostly keeps something for later: where it sends a form, the form tells.
  ['submit_form', /提交|确认|(?:注销|删除)账|\b(?:submit|confirm|(?:delete|close) (?:(?:my|your|this) )?account)\b/i],
];
const SENSITIVE_WORDS: readonly (readonly [SensitiveField, RegExp])[] = [
  ['password', /密码|口令|\b(?:password|passcode|passphrase|pin(?: code)?)\b/i],
  [
    'credit_card',
    /卡号|信用卡|银行卡|安全码|\b(?:card ?(?:number|no\.?)|credit card|debit card|cvv|cvc|security code|card expir\w*)\b/i,
  ],
  [
    'one_time_code',
    /验证码|动态码|校验码|\b(?:one[- ]time(?: pass)?(?: ?code)?|otp|verification code|authenticat(?:ion|or) code|2fa|sms code)\b/i,
  ],
];

const firstNamed = <T>(table: readonly (readonly [T, RegExp])[], name: unknown): T | null =>
  typeof name === 'string' && name !== '' ? (table.find(([, words]) => words.test(name))?.[0] ?? null) : null;

export const inAppBrowserOutOfBoundsOfNameV1 = (name: unknown): OutOfBounds | null =>
  firstNamed(OUT_OF_BOUNDS_WORDS, name);
export const inAppBrowserSensitiveFieldOfNameV1 = (name: unknown): SensitiveField | null =>
  firstNamed(SENSITIVE_WORDS, name);

const RANKS: readonly OutOfBounds[] = ['payment', 'publish', 'upload', 'download', 'submit_form'];
/** The weightier of two; null weighs nothing. */
export const stricter = (a: OutOfBounds | null, b: OutOfBounds | null): OutOfBounds | null =>
  RANKS.find(one => one === a || one === b) ?? null;

export interface ActionRisk {
  /** `handoff`: only the person fills this in. */
  decision: 'auto' | 'confirm_once' | 'handoff';
  category: OutOfBounds | null;
  sensitiveField: SensitiveField | null;
  reason: string;
}

export function classifyInAppBrowserActionV1(of: {
  tool: string;
  args: JsonRecord;
  detected?: { sensitiveField?: SensitiveField | null; outOfBounds?: OutOfBounds | null } | undefined;
}): ActionRisk {
  const { tool, args, detected = {} } = of;
  const name = typeof args['element'] === 'string' ? args['element'] : '';
  const fills = tool === 'browser.type' || tool === 'browser.select_option';
  const sensitiveField = detected.sensitiveField ?? (fills ? inAppBrowserSensitiveFieldOfNameV1(name) : null);
  if (sensitiveField) {
    return { decision: 'handoff', category: null, sensitiveField, reason: `sensitive_field:${sensitiveField}` };
  }
  const acts = (IN_APP_BROWSER_ACTING_TOOLS_V1 as readonly string[]).includes(tool);
  const declared = acts ? (RANKS.find(one => one === args['risk']) ?? null) : null;
  const submits = tool === 'browser.type' && args['submit'] === true;
  const presses = tool === 'browser.click' || tool === 'browser.press_key' || submits;
  const worded = presses ? inAppBrowserOutOfBoundsOfNameV1(name) : null;
  const submitted: OutOfBounds | null = submits ? (MESSAGES.test(name) ? 'publish' : 'submit_form') : null;
  const category = [worded, submitted, detected.outOfBounds ?? null].reduce(stricter, declared);
  if (category)
    return { decision: 'confirm_once', category, sensitiveField: null, reason: `out_of_bounds:${category}` };
  const decision = IN_APP_BROWSER_TOOL_RISK_V1[tool] ?? 'auto';
  return { decision, category: null, sensitiveField: null, reason: 'in_browser_partition' };
}

const ADDRESS = /^(https?:)\/\/(?:[^@/?#\s]*@)?(\[[0-9a-f:.]+\]|[a-z0-9.-]+)?((?::\d{1,5})?)([^?#\s]*)/i;

function splitAddress(value: unknown) {
  const match = typeof value === 'string' ? ADDRESS.exec(value.trim()) : null;
  const hostname = match?.[2]?.toLowerCase() ?? '';
  if (!match || hostname === '' || hostname.startsWith('[')) return null;
  const path = match[4] ?? '';
  return {
    scheme: match[1]!.toLowerCase(),
    hostname,
    host: hostname + match[3],
    pathname: path.startsWith('/') ? path : `/${path}`,
  };
}

/** Scheme, host, port and path; null for what may not stand in a fact. */
export function inAppBrowserFactUrlV1(value: unknown): string | null {
  const address = splitAddress(value);
  if (!address) return null;
  const { scheme, host, pathname } = address;
  const url = `${scheme}//${host}${pathname === '/' ? '' : pathname}`;
  return InAppBrowserFactUrlV1(url.slice(0, IN_APP_BROWSER_V1_LIMITS.factUrlChars)) ?? null;
}

function clip(value: unknown, max: number): string {
  const clean = String(value ?? '')
    .replace(/[\u0000-\u001f\u007f\s]+/g, ' ')
    .trim();
  if (clean.length <= max) return clean;
  // Half a character at the cut would show as a box.
  return `${clean.slice(0, max - 1).replace(/[\ud800-\udbff]$/, '')}…`;
}

const TAB_LABELS: Readonly<Record<string, string>> = { new: '新建标签', close: '关闭标签', select: '切换标签' };
const NO_LABEL = '浏览器操作';

/** The words of an action, beside its cursor and in the chat. */
export function inAppBrowserActionLabelV1(tool: string, given: unknown, url: unknown = null): string {
  const args = isRecord(given) ? given : {};
  const address = splitAddress(typeof args['url'] === 'string' ? args['url'] : url);
  const name = clip(args['element'], 24);
  const named = (verb: string) => (name === '' ? verb : `${verb} ${name}`);
  const labels: Readonly<Record<string, () => string>> = {
    'browser.navigate': () => `打开 ${address?.hostname ?? '网页'}`,
    'browser.back': () => '后退',
    'browser.forward': () => '前进',
    'browser.reload': () => '刷新',
    'browser.tabs': () => {
      const action = String(args['action']);
      return Object.hasOwn(TAB_LABELS, action) ? TAB_LABELS[action]! : '查看标签';
    },
    'browser.snapshot': () => '查看页面结构',
    'browser.screenshot': () => '截图',
    'browser.read': () => '读取页面文字',
    'browser.click': () => named('点击'),
    'browser.type': () => named('输入'),
    'browser.select_option': () => named('选择'),
    'browser.press_key': () => `按键 ${clip(args['key'], 16)}`,
    'browser.scroll': () => '滚动',
    'browser.hover': () => named('悬停'),
    'browser.wait': () => '等待页面',
  };
  const words = Object.hasOwn(labels, tool) ? labels[tool]!() : NO_LABEL;
  return clip(words, IN_APP_BROWSER_V1_LIMITS.labelChars) || NO_LABEL;
}

const CURSORS: Readonly<Record<string, (typeof IN_APP_BROWSER_CURSOR_KINDS)[number]>> = {
  'browser.click': 'click',
  'browser.type': 'type',
  'browser.select_option': 'type',
  'browser.press_key': 'type',
  'browser.scroll': 'scroll',
  'browser.hover': 'move',
};
/** How the drawn pointer moves for a tool; null when it stays. */
export const inAppBrowserCursorKindOfToolV1 = (tool: string) => (Object.hasOwn(CURSORS, tool) ? CURSORS[tool]! : null);

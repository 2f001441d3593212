/** Tells pages that are in the way from those that were wanted: then the model asks the person, and does not try again. */
import type { InAppBrowserPageFactsV1 } from '../../core-contracts/browser/actionRecords.ts';
import type { InAppBrowserPageClass } from '../../core-contracts/run-step-facts/browser/browserAction.ts';
import type { Read } from '../../shared/reading/read.ts';

type PageWire = Read<typeof InAppBrowserPageFactsV1>;

export interface BrowserPageSigns {
  httpStatus: number | null;
  title: string;
  text: string;
}
export interface BrowserPageFacts extends PageWire {
  /** The beginning of what the page says, for the model alone. */
  excerpt: string;
}

const EXCERPT = 300;
/** An article may speak of captchas: only a short page is one. */
const SHORT_PAGE = 3_000;

const CAPTCHA =
  /\b(?:captcha|recaptcha|hcaptcha|i.?m not a robot|verify (?:that )?you are (?:a )?human)\b|验证码|人机验证/i;
const CHALLENGE =
  /\b(?:just a moment|checking your browser|attention required|bot (?:check|detection)|unusual traffic|security check)\b|安全验证|访问验证/i;
const DENIED =
  /\b(?:access denied|forbidden|not authori[sz]ed|blocked|permission denied)\b|访问被拒绝|无权访问|禁止访问/i;
const SIGN_IN =
  /^\W*(?:sign|log)[ -]?in\b|\b(?:please (?:sign|log) in|(?:sign|log) in to (?:continue|view|your))\b|请先?登录|登录后/i;
const FAULT =
  /\b(?:page not found|not found|internal server error|service unavailable|bad gateway|gateway time-?out|something went wrong)\b|页面不存在|出错了/i;

/** Titles that deserve a look at the page's text. */
export const SUSPECT_PAGE_TITLE = new RegExp(
  [CAPTCHA, CHALLENGE, DENIED, SIGN_IN, FAULT].map(({ source }) => `(?:${source})`).join('|'),
  'i',
);

const SUGGESTED: Readonly<Record<Exclude<InAppBrowserPageClass, 'ordinary'>, PageWire['suggestedAction']>> = {
  access_denied: 'user_takeover',
  bot_challenge: 'user_takeover',
  captcha: 'user_takeover',
  sign_in_wall: 'user_takeover',
  error_page: 'change_source',
};

function classOf({ httpStatus, title, text }: BrowserPageSigns): InAppBrowserPageClass {
  const says = (words: RegExp) => words.test(title) || (text.length < SHORT_PAGE && words.test(text));
  const isRefused = httpStatus === 401 || httpStatus === 403 || httpStatus === 429;
  if (says(CAPTCHA)) return 'captcha';
  if (CHALLENGE.test(title) || (isRefused && says(CHALLENGE))) return 'bot_challenge';
  if (httpStatus === 401 || SIGN_IN.test(title)) return 'sign_in_wall';
  if (isRefused || DENIED.test(title)) return 'access_denied';
  return (httpStatus !== null && httpStatus >= 400) || FAULT.test(title) ? 'error_page' : 'ordinary';
}

export function classifyBrowserPage(signs: BrowserPageSigns): BrowserPageFacts {
  const { httpStatus, text } = signs;
  const found = classOf(signs);
  const isBusy = httpStatus !== null && httpStatus >= 500;
  const suggestedAction = found === 'ordinary' ? null : isBusy ? 'retry_later' : SUGGESTED[found];
  return { class: found, httpStatus, suggestedAction, excerpt: text.replace(/\s+/g, ' ').trim().slice(0, EXCERPT) };
}

const ADVICE = {
  user_takeover: 'Ask the user to take over this tab, or use another source; do not reload it again and again.',
  change_source: 'Use another address or source.',
  retry_later: 'Try again later, or use another source.',
};

/** Empty for an ordinary page. */
export function browserPageFactsText(facts: BrowserPageFacts): string {
  const { class: found, httpStatus, suggestedAction, excerpt } = facts;
  if (found === 'ordinary') return '';
  const status = httpStatus === null ? '' : ` (HTTP ${httpStatus})`;
  const says = excerpt && ` The page says: ${excerpt}`;
  return `[${found}${status}]${says} ${suggestedAction ? ADVICE[suggestedAction] : ''}`.trim();
}

export const browserPageFactsWire = ({ excerpt: _, ...wire }: BrowserPageFacts): PageWire => wire;

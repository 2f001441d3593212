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
/** What stands in the way says little beside that. An article on the same subject, or a shop, says more. */
const SHORT_PAGE = 3_000;
/** A form that is only protected by such a check has more to say than the check itself. */
const BARE_PAGE = 800;

/** A part of a title, from its beginning to its end: “Forbidden” refuses, and “Forbidden City” is a palace. */
const whole = (words: string, chinese: string) =>
  new RegExp(`^(?:please )?(?:(?:error )?\\d{3} )?(?:${words})\\W*$|${chinese}`, 'i');
const TITLES = {
  captcha: whole(
    '(?:re|h)?captcha|(?:human|robot) (?:check|verification)|robot or human|(?:are|verify (?:that )?) ?you(?: are)? (?:a )?(?:human|robot)',
    '人机验证|滑动验证|^验证码$',
  ),
  bot_challenge: whole(
    'just a moment|attention required|pardon our interruption|security check|(?:checking|verifying) your browser.*|bot (?:check|detection|verification)|unusual traffic',
    '安全验证|访问验证',
  ),
  sign_in_wall: whole('(?:sign|log)[ -]?in(?: (?:page|required|(?:to|or|and) .*))?', '^请?先?登[录錄入]|登[录錄入]后'),
  access_denied: whole(
    'access (?:to this page )?(?:has been |is |was )?denied|forbidden|not authori[sz]ed|unauthori[sz]ed|(?:you have been |request )?blocked|permission denied',
    '访问被拒绝|无权访问|禁止访问',
  ),
  error_page: whole(
    '(?:page |file )?not found|internal server error|service (?:temporarily )?unavailable|bad gateway|gateway time-?out|something went wrong',
    '页面不存在|出错了',
  ),
};

/** The check itself speaks to the person. Others only say that one protects them, or send a code to a phone. */
const CHECKS =
  /\b(?:not a robot|(?:are you|you are|you['’]re) (?:a )?human|(?:complete|solve) (?:the|this) (?:captcha|security check)|press (?:&|and) hold)\b|人机验证|滑块|安全验证/i;
const CHALLENGES = /\b(?:checking your browser|unusual traffic|security check|bot (?:check|detection))\b|访问验证/i;

/** Titles that deserve a look at the page's text. */
export const SUSPECT_PAGE_TITLE =
  /captcha|human|robot|just a moment|attention required|interruption|security check|your browser|\bbot\b|unusual traffic|(?:sign|log)[ -]?in\b|denied|forbidden|authori[sz]ed|blocked|not found|error|unavailable|bad gateway|time-?out|went wrong|验证|登[录錄入]|访问|页面不存在|出错了/i;

const SUGGESTED: Readonly<Record<Exclude<InAppBrowserPageClass, 'ordinary'>, PageWire['suggestedAction']>> = {
  access_denied: 'user_takeover',
  bot_challenge: 'user_takeover',
  captcha: 'user_takeover',
  sign_in_wall: 'user_takeover',
  error_page: 'change_source',
};

function classOf({ httpStatus, title, text }: BrowserPageSigns): InAppBrowserPageClass {
  const isRefused = httpStatus === 401 || httpStatus === 403 || httpStatus === 429;
  const isShort = text.length < SHORT_PAGE;
  const parts = title.split(/\s+[-–—|·•:]+\s+|[|_:]\s*/).map(part => part.trim());
  const isEntitled = (kind: keyof typeof TITLES) => isShort && parts.some(part => TITLES[kind].test(part));
  const isCheck = CHECKS.test(text) && text.length < (isRefused ? SHORT_PAGE : BARE_PAGE);
  if (isCheck || isEntitled('captcha')) return 'captcha';
  if (isEntitled('bot_challenge') || (isRefused && isShort && CHALLENGES.test(text))) return 'bot_challenge';
  if (httpStatus === 401 || isEntitled('sign_in_wall')) return 'sign_in_wall';
  if (isRefused || isEntitled('access_denied')) return 'access_denied';
  return (httpStatus !== null && httpStatus >= 400) || isEntitled('error_page') ? 'error_page' : 'ordinary';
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

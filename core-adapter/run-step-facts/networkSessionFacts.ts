/** The VPN and SSH sessions and the web crawls of a run's device tools. Each fact reads whole or not at all. */

import { browserPageShape } from '../../core-contracts/browser/actionRecords.ts';
import {
  IN_APP_BROWSER_TAKEOVER_PAGE_CLASSES,
  type InAppBrowserPageClass,
} from '../../core-contracts/run-step-facts/browser/browserAction.ts';
import {
  ASSISTANT_RUN_SSH_FACT_STATES,
  ASSISTANT_RUN_SSH_FACT_TOOLS,
  ASSISTANT_RUN_VPN_FACT_PROVIDERS,
  ASSISTANT_RUN_VPN_FACT_STATES,
  ASSISTANT_RUN_VPN_FACT_TOOLS,
  ASSISTANT_RUN_VPN_LIMITS,
  ASSISTANT_RUN_WEB_CRAWL_CHOICES,
  ASSISTANT_RUN_WEB_CRAWL_LIMITS,
  SESSION_CODE,
  SESSION_MESSAGE_MAX,
  SSH_HOST,
  SSH_USER,
  WEB_CRAWL_ID,
  WEB_CRAWL_URL,
} from '../../core-contracts/run-step-facts/networkSession.ts';
import { exact, list, nullable, orNull, type Read, where } from '../../shared/reading/read.ts';
import { bool, canonical, int, is, like, line, oneOf, time } from '../../shared/reading/values.ts';
import { attachmentId, webCrawlPages } from '../fact-forms/forms.ts';

const sessionCode = like(SESSION_CODE);
const message = nullable(canonical(SESSION_MESSAGE_MAX));

const provider = oneOf(ASSISTANT_RUN_VPN_FACT_PROVIDERS);
const profile = line(ASSISTANT_RUN_VPN_LIMITS.profile);
const vpn = where(
  exact({
    v: is(1),
    tool: oneOf(ASSISTANT_RUN_VPN_FACT_TOOLS),
    state: oneOf(ASSISTANT_RUN_VPN_FACT_STATES),
    provider: nullable(provider),
    profile: nullable(profile),
    choices: list(exact({ provider, profile, state: sessionCode }), ASSISTANT_RUN_VPN_LIMITS.choices),
    reasonCode: nullable(sessionCode),
    message,
  }),
  ({ state, reasonCode, choices }) =>
    (reasonCode !== null) === (state === 'needs_profile' || state === 'error') &&
    (state !== 'needs_profile' || reasonCode === 'needs_profile') &&
    (choices.length === 0 || state === 'status' || state === 'needs_profile'),
);
export type AssistantRunVpnFact = Read<typeof vpn>;

const ssh = where(
  exact({
    v: is(1),
    tool: oneOf(ASSISTANT_RUN_SSH_FACT_TOOLS),
    state: oneOf(ASSISTANT_RUN_SSH_FACT_STATES),
    host: nullable(like(SSH_HOST)),
    port: nullable(int(1, 65_535)),
    user: nullable(like(SSH_USER)),
    reasonCode: nullable(sessionCode),
    message,
  }),
  ({ state, reasonCode }) => (reasonCode !== null) === (state === 'error'),
);
export type AssistantRunSshFact = Read<typeof ssh>;

const crawlLimits = ASSISTANT_RUN_WEB_CRAWL_LIMITS;
const url = like(WEB_CRAWL_URL, crawlLimits.url);
const blockedPage = exact({ url, ...browserPageShape });
const crawl = {
  crawlId: nullable(like(WEB_CRAWL_ID)),
  attachmentId: nullable(attachmentId),
  startUrl: url,
  pages: webCrawlPages,
};

const crawlFacts = where(
  exact({
    v: is(1),
    ...crawl,
    blocked: list(blockedPage, crawlLimits.blocked),
    stopped: bool,
    startedAt: time,
    finishedAt: time,
  }),
  ({ crawlId, attachmentId, pages: { total, fetched, blocked, failed }, blocked: named }) =>
    total === fetched + blocked + failed &&
    named.length <= blocked &&
    // The pages are kept under the crawl's id.
    (attachmentId === null || crawlId !== null),
);
export type AssistantRunWebCrawlFacts = Read<typeof crawlFacts>;

const onlyTheUserPasses: ReadonlySet<InAppBrowserPageClass> = new Set(IN_APP_BROWSER_TAKEOVER_PAGE_CLASSES);
const choices = ASSISTANT_RUN_WEB_CRAWL_CHOICES;
const crawlTakeover = exact({
  state: is('needs_user_takeover'),
  ...crawl,
  blocked: list(
    where(blockedPage, page => onlyTheUserPasses.has(page.class) && page.suggestedAction === 'user_takeover'),
    crawlLimits.blocked,
    1,
  ),
  choices: list(oneOf(choices), choices.length, choices.length),
});
export type AssistantRunWebCrawlTakeover = Read<typeof crawlTakeover>;

export const readAssistantRunVpnFact = orNull(vpn);
export const readAssistantRunSshFact = orNull(ssh);
export const readAssistantRunWebCrawlPages = orNull(webCrawlPages);
export const readAssistantRunWebCrawlFacts = orNull(crawlFacts);
/** The pages at which a crawl stopped because only the user gets past them. */
export const readAssistantRunWebCrawlTakeover = orNull(crawlTakeover);

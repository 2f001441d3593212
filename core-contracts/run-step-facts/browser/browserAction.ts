/**
 * The words of a browser tool's actions, on every plane alike: in the fact that a run keeps of an action, and in the
 * live frames that draw the agent's cursor.
 * Assumed are the kinds of actions, the classes of pages and what they suggest, the reasons for a takeover, the longest
 * label, and the forms of a tab's id, of a target and of a fact's address.
 */

export const IN_APP_BROWSER_TOOL_NAMES = [
  'browser.navigate',
  'browser.back',
  'browser.forward',
  'browser.reload',
  'browser.tabs',
  'browser.snapshot',
  'browser.screenshot',
  'browser.read',
  'browser.click',
  'browser.type',
  'browser.select_option',
  'browser.press_key',
  'browser.scroll',
  'browser.hover',
  'browser.wait',
] as const;

/** `in_app` is the browser of this application, `cloud` one that Core runs. */
export const IN_APP_BROWSER_PLANES = ['in_app', 'cloud'] as const;
export type InAppBrowserPlane = (typeof IN_APP_BROWSER_PLANES)[number];

export const IN_APP_BROWSER_ACTION_KINDS = [
  'navigate',
  'back',
  'forward',
  'reload',
  'tabs',
  'snapshot',
  'screenshot',
  'read',
  'click',
  'type',
  'select_option',
  'press_key',
  'scroll',
  'hover',
  'wait',
] as const;
export const IN_APP_BROWSER_ACTION_OUTCOMES = [
  'done',
  'confirmation_required',
  'declined',
  'sensitive_field',
  'user_takeover',
  'refused',
  'failed',
  'unavailable',
] as const;
/** What the agent does only once the user, or a permission of theirs, lets it. */
export const IN_APP_BROWSER_OUT_OF_BOUNDS = ['submit_form', 'payment', 'publish', 'download', 'upload'] as const;
/** The fields that only the user fills in. */
export const IN_APP_BROWSER_SENSITIVE_FIELDS = ['password', 'credit_card', 'one_time_code'] as const;
export const IN_APP_BROWSER_CONFIRMED_BY = ['user', 'full_access', 'task_site_grant', 'judge'] as const;
export const IN_APP_BROWSER_REFUSED_REASONS = [
  'url_policy',
  'argument_forbidden',
  'tab_not_controlled',
  'evaluate_forbidden',
  'taken_over',
] as const;

export const IN_APP_BROWSER_PAGE_CLASSES = [
  'ordinary',
  'access_denied',
  'bot_challenge',
  'captcha',
  'sign_in_wall',
  'error_page',
] as const;
export type InAppBrowserPageClass = (typeof IN_APP_BROWSER_PAGE_CLASSES)[number];
/** The pages that only the user gets past. */
export const IN_APP_BROWSER_TAKEOVER_PAGE_CLASSES = [
  'access_denied',
  'bot_challenge',
  'captcha',
  'sign_in_wall',
] as const satisfies readonly InAppBrowserPageClass[];
export const IN_APP_BROWSER_PAGE_SUGGESTED_ACTIONS = ['user_takeover', 'change_source', 'retry_later'] as const;
export const IN_APP_BROWSER_TAKEOVER_REASONS = ['sign_in', 'verification', 'bot_check', 'access_denied'] as const;

export const IN_APP_BROWSER_CURSOR_KINDS = ['move', 'click', 'type', 'scroll'] as const;

export const IN_APP_BROWSER_FACT_LIMITS = { factUrlChars: 300, seqMax: 100_000 } as const;
/** Core writes labels too; those of this device are shorter. */
export const IN_APP_BROWSER_FACT_LABEL_MAX = 200;
export const IN_APP_BROWSER_TAB_ID = /^[A-Za-z0-9_.:-]{1,128}$/;
/** An element of the latest snapshot of a page. */
export const IN_APP_BROWSER_TARGET_REF = /^e\d{1,9}$/;
/** Scheme, host, port and path; a query, a fragment or a user name never gets into a fact. */
export const IN_APP_BROWSER_FACT_URL =
  /^https?:\/\/(?:[^\s/\\?#@:[\]]+|\[[\da-f:.]+\])(?::\d{1,5})?(?:\/[^\s\\?#]*)?$/i;
export const IN_APP_BROWSER_REASON_CODE = /^[a-z0-9_]{1,64}$/;

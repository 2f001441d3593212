/**
 * What the window and the main process agree on about the in-app browser. The window names tabs, groups, typed text and a
 * place; what a page contains reaches it only where the person hands it on.
 */
import { BROWSER_GROUP_COLORS } from '../../core-contracts/browser/session.ts';
import { either, ifReads, isRecord, or, type Read, record, where } from '../../shared/reading/read.ts';
import { bool, is, like, oneOf, text } from '../../shared/reading/values.ts';
import { resolvedAddress } from './addressInput.ts';

export const IN_APP_BROWSER_LIMITS = Object.freeze({
  tabs: 50,
  closedTabMemory: 20,
  handoffTextChars: 60_000,
  groupPageSummaryChars: 4_000,
  groupPages: 20,
  screenshotBytes: 5 * 1024 * 1024,
  /** Counts code points; all else here counts UTF-16 code units. */
  groupNameChars: 20,
  noticePerTab: 6,
});
export const IN_APP_BROWSER_QUOTE_CHARS = 4_000;
export const IN_APP_BROWSER_FAVICON_SIZE = 32;
export const IN_APP_BROWSER_FAVICON_BYTES = 4_096;
export const IN_APP_BROWSER_CONTROL_ACTIONS = Object.freeze([
  'stop',
  'handback',
  'end',
  'handoff_open',
  'takeover',
] as const);
export type InAppBrowserControlAction = (typeof IN_APP_BROWSER_CONTROL_ACTIONS)[number];
export const IN_APP_BROWSER_CONTROL_STATES = Object.freeze(['operating', 'taken_over', 'handoff', 'confirm'] as const);
export type InAppBrowserControlState = (typeof IN_APP_BROWSER_CONTROL_STATES)[number];
export const IN_APP_BROWSER_GROUP_COLORS = BROWSER_GROUP_COLORS;
export type InAppBrowserGroupColor = (typeof IN_APP_BROWSER_GROUP_COLORS)[number];
/** @public */
export const IN_APP_BROWSER_UNGROUPED_CONTROL_COLOR = 'gold';
export const IN_APP_BROWSER_SEARCH_ENGINES = Object.freeze({
  google: 'https://www.google.com/search?q=',
  bing: 'https://www.bing.com/search?q=',
  duckduckgo: 'https://duckduckgo.com/?q=',
  baidu: 'https://www.baidu.com/s?wd=',
});
export type InAppBrowserSearchEngine = keyof typeof IN_APP_BROWSER_SEARCH_ENGINES;
const isSearchEngine = (value: string): value is InAppBrowserSearchEngine =>
  Object.hasOwn(IN_APP_BROWSER_SEARCH_ENGINES, value);

const settings = record({
  /** Sign-ins, what sites store, and the tabs last beyond the end of the application. */
  persistSession: ifReads(bool),
  searchEngine: ifReads(oneOf(Object.keys(IN_APP_BROWSER_SEARCH_ENGINES) as InAppBrowserSearchEngine[])),
});
export type InAppBrowserSettings = Required<Read<typeof settings>>;
/** Of any value what is a setting: as it is stored, and as the window changes it. */
export const readBrowserSettings = or(settings, Object.freeze<Read<typeof settings>>({}));
export const DEFAULT_IN_APP_BROWSER_SETTINGS: Readonly<InAppBrowserSettings> = Object.freeze({
  persistSession: true,
  searchEngine: 'google',
});
/** @public */
export const IN_APP_BROWSER_EVENT_CHANNEL = 'inAppBrowser:event';

export type InAppBrowserSecurity = 'blank' | 'https' | 'http' | 'lan' | 'blocked' | 'error';

/** Who has the hand in a tab. Without a state the assistant works there. */
export interface InAppBrowserControlMark {
  conversationId: string;
  runId: string | null;
  label: string | null;
  since: number;
  state?: Exclude<InAppBrowserControlState, 'operating'>;
  hint?: 'takeover';
}

export type InAppBrowserNoticeContent =
  | { kind: 'opened_in_preview'; url: string }
  | { kind: 'navigation_blocked'; url: string; code: string }
  | { kind: 'lan_address'; host: string }
  | { kind: 'dialog_ignored'; dialog: 'beforeunload'; host: string }
  | { kind: 'load_failed'; code: string }
  | { kind: 'certificate_error'; host: string }
  | { kind: 'auth_refused'; host: string }
  // Both wait for the person, who may see another page by then: `from` is the site that wants it, or has the file.
  | { kind: 'popup_blocked'; url: string; from: string }
  | {
      kind: 'download_blocked';
      url: string;
      filename: string;
      totalBytes: number | null;
      from: string;
      /** The person had allowed it, and it did not come whole. */
      hasFailed?: true;
    };
export type InAppBrowserNotice = { id: string } & InAppBrowserNoticeContent;

/** The rows of the icon from above, four bytes a pixel: red, green, blue, alpha; in base64. */
export interface InAppBrowserFavicon {
  width: 32;
  height: 32;
  rgba: string;
}

export interface InAppBrowserTabState {
  tabId: string;
  /** Empty for a blank tab. */
  url: string;
  title: string;
  host: string | null;
  loading: boolean;
  progress: number;
  canGoBack: boolean;
  canGoForward: boolean;
  security: InAppBrowserSecurity;
  blockedCode: string | null;
  errorCode: string | null;
  httpStatus: number | null;
  groupId: string | null;
  openedBy: 'user' | 'vesk';
  controlled: InAppBrowserControlMark | null;
  /** Its page is loaded when it is shown. */
  discarded: boolean;
  notices: InAppBrowserNotice[];
  favicon: InAppBrowserFavicon | null;
}

export interface InAppBrowserGroupActivity {
  steps: number;
  tabTitle: string;
  tabId: string;
  endedAt: number;
  ending: string;
}

/** The tabs of one conversation's task. */
export interface InAppBrowserGroupState {
  groupId: string;
  conversationId: string;
  name: string;
  color: InAppBrowserGroupColor;
  collapsed: boolean;
  taskState: 'active' | 'done';
  conversationDeleted: boolean;
  activity?: InAppBrowserGroupActivity;
}

export interface InAppBrowserSnapshot {
  revision: number;
  tabs: InAppBrowserTabState[];
  activeTabId: string | null;
  groups: InAppBrowserGroupState[];
  settings: InAppBrowserSettings;
  partitionMode: 'persistent' | 'memory';
}

export type InAppBrowserOpenResult =
  | { ok: true; tabId: string }
  | { ok: true; tabId: null; redirected: 'preview'; url: string }
  | { ok: false; code: string };

export interface InAppBrowserHandoffPage {
  url: string;
  title: string;
  text: string;
  textTruncated: boolean;
  capturedAt: string;
}
export interface InAppBrowserHandoffScreenshot {
  pngBase64: string;
  width: number;
  height: number;
  maskedFields: number;
}
export type InAppBrowserScreenshotSkipped = 'capture_failed' | 'sensitive_fields_unknown' | 'too_large';
export type InAppBrowserHandoffResult =
  | {
      ok: true;
      kind: 'tab';
      page: InAppBrowserHandoffPage;
      screenshot: InAppBrowserHandoffScreenshot | null;
      screenshotSkipped: InAppBrowserScreenshotSkipped | null;
    }
  | { ok: true; kind: 'group'; groupName: string; pages: InAppBrowserHandoffPage[] }
  | { ok: false; code: string };

const controlled = (max: number) => ifReads(like(/^[A-Za-z0-9_.:-]+$/, max));
export const readControlRequest = where(
  record({ action: oneOf(IN_APP_BROWSER_CONTROL_ACTIONS), tabId: controlled(64), conversationId: controlled(128) }),
  ({ tabId, conversationId }) => (tabId ?? conversationId) !== undefined,
);
export type InAppBrowserControlRequest = Read<typeof readControlRequest>;
export type InAppBrowserControlResult = { ok: true; runs: number } | { ok: false; code: string };

export const readGroupOperation = either(
  record({ kind: is('collapse'), collapsed: or(is(true), false) }),
  record({ kind: oneOf(['close', 'ungroup']) }),
  record({ kind: is('rename'), name: or(text(), '') }),
  record({ kind: is('recolor'), color: oneOf(IN_APP_BROWSER_GROUP_COLORS) }),
);
export type InAppBrowserGroupOperation = Read<typeof readGroupOperation>;

export type InAppBrowserEvent =
  | { kind: 'snapshot'; snapshot: InAppBrowserSnapshot }
  | { kind: 'open_in_preview'; url: string }
  | { kind: 'quote_to_chat'; text: string; url: string; title: string; groupId: string | null }
  | { kind: 'focus_address' };

/** Where the active page is, for who draws over it. */
export interface InAppBrowserPlacement {
  activeTabId: string | null;
  bounds: { x: number; y: number; width: number; height: number } | null;
  hidden: boolean;
}
export interface InAppBrowserTabInput {
  tabId: string;
  /** The second hears the mouse in frames of other sites too. */
  source: 'input-event' | 'before-mouse-event' | 'before-input-event';
  /** The engine's name of it. */
  type: string;
  x: number | null;
  y: number | null;
}

export const taskGroupIdFor = (conversationId: string): string => `task:${conversationId}`;

/** FNV-1a over whole UTF-16 code units. */
export function stableHash(text: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return hash >>> 0;
}

/** Steady for a conversation, and unlike its neighbours' as long as there are colours. */
export function assignGroupColor(conversationId: string, neighbours: readonly string[] = []): InAppBrowserGroupColor {
  const colors = IN_APP_BROWSER_GROUP_COLORS;
  const start = stableHash(conversationId) % colors.length;
  const inTurn = [...colors.slice(start), ...colors.slice(0, start)];
  return inTurn.find(color => !neighbours.includes(color)) ?? colors[start]!;
}

/** Of a chat without a title. */
export const UNNAMED_GROUP = 'Vesk';

export function groupDisplayName(title: unknown, fallback: string): string {
  const named = typeof title === 'string' ? title.replace(/\s+/g, ' ').trim() : '';
  const points = [...(named || fallback)];
  const max = IN_APP_BROWSER_LIMITS.groupNameChars;
  return points.length > max ? `${points.slice(0, max - 1).join('')}…` : points.join('');
}

/** Brings the members of each group together, where its first one stands. */
export function normalizeTabOrder<Tab extends { readonly groupId: string | null }>(tabs: readonly Tab[]): Tab[] {
  const placed = new Set<string>();
  return tabs.flatMap(tab => {
    if (tab.groupId === null) return [tab];
    if (placed.has(tab.groupId)) return [];
    placed.add(tab.groupId);
    return tabs.filter(other => other.groupId === tab.groupId);
  });
}

/** What was typed into the address field: an address, or words to search for. */
export function resolveAddressInput(
  text: string,
  engine: string = 'google',
): { kind: 'url' | 'search'; url: string } | null {
  const typed = text.trim();
  if (typed === '') return null;
  const url = resolvedAddress(typed);
  if (url !== null) return { kind: 'url', url };
  const prefix = IN_APP_BROWSER_SEARCH_ENGINES[isSearchEngine(engine) ? engine : 'google'];
  // A half of a character has no encoding.
  return { kind: 'search', url: prefix + encodeURIComponent(typed.toWellFormed()) };
}

/** Short, for a field without the focus, and with the signs of all scripts as people write them. */
export function displayAddress(url: string): string {
  if (!/^https?:/i.test(url) || !URL.canParse(url)) return url;
  const { host, pathname, search } = new URL(url);
  return `${host}${`${pathname === '/' ? '' : pathname}${search}`.replace(/(?:%[89a-f][0-9a-f])+/gi, inLetters)}`;
}

const UNSEEN = /[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;

/** What is no text, and what nobody would see, stays as it is. */
function inLetters(encoded: string): string {
  try {
    return decodeURIComponent(encoded).replace(UNSEEN, encodeURIComponent);
  } catch {
    return encoded;
  }
}

export function securityOfUrl(url: string, lan: boolean): 'blank' | 'https' | 'http' | 'lan' {
  if (url === '' || !URL.canParse(url)) return 'blank';
  if (lan) return 'lan';
  const { protocol } = new URL(url);
  return protocol === 'https:' ? 'https' : protocol === 'http:' ? 'http' : 'blank';
}

const BASE64_RE = /^[A-Za-z0-9+/]+={0,2}$/;
const FAVICON_CHARS = Math.ceil(IN_APP_BROWSER_FAVICON_BYTES / 3) * 4;

/** For whatever claims to be an icon: a page's answer, or what was stored. */
export function readInAppBrowserFavicon(value: unknown): InAppBrowserFavicon | null {
  const rgba = isRecord(value) ? value['rgba'] : null;
  if (typeof rgba !== 'string' || rgba.length !== FAVICON_CHARS || !BASE64_RE.test(rgba)) return null;
  return { width: IN_APP_BROWSER_FAVICON_SIZE, height: IN_APP_BROWSER_FAVICON_SIZE, rgba };
}

/** What Core answers and streams about a browser session: a browser elsewhere that a viewer watches and drives. */
import {
  code,
  conversationId,
  fraction,
  pageWords,
  shownName,
  tabId,
  webAddress,
} from '../../../core-contracts/browser/forms.ts';
import {
  BROWSER_GROUP_COLORS,
  BROWSER_NOTICE_KINDS,
  BROWSER_SESSION_EVENT_TYPES,
  BROWSER_SESSION_FILE_ID,
  BROWSER_SESSION_ID,
  BROWSER_SESSION_LIMITS,
  BROWSER_SESSION_NOTICE_ID,
  BROWSER_SESSION_ROUTES,
  BROWSER_SESSION_TYPE,
  type BrowserSessionRoute,
} from '../../../core-contracts/browser/session.ts';
import { BROWSER_VIEWER_INPUT_EVENTS, browserViewerInput } from '../../../core-contracts/browser/viewerInput.ts';
import { DEVICE_NODE_ID } from '../../../core-contracts/device-node/values.ts';
import { IN_APP_BROWSER_CURSOR_KINDS } from '../../../core-contracts/run-step-facts/browser/browserAction.ts';
import { compareIds } from '../../../shared/collation.ts';
import {
  defaulted,
  exact,
  isRecord,
  list,
  nullable,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, int, is, like, oneOf, text, time } from '../../../shared/reading/values.ts';
import { msTime, orNone, shownLine } from '../../fact-forms/forms.ts';

const limits = BROWSER_SESSION_LIMITS;
const sessionId = like(BROWSER_SESSION_ID);
const fileId = like(BROWSER_SESSION_FILE_ID);
const nodeId = like(DEVICE_NODE_ID);
const batch = int(1);
const runId = text(limits.runIdChars);
const seconds = int(60, 86_400);

const IDS: Readonly<Record<string, Reader<string>>> = { sessionId, tabId, fileId };

/** Where the BFF serves a route of a session. Throws for an id that the route needs and that has not its form. */
export function browserSessionBffPath(
  route: BrowserSessionRoute,
  ids: { sessionId?: unknown; tabId?: unknown; fileId?: unknown } = {},
): string {
  return BROWSER_SESSION_ROUTES[route].replace(/^\/v1\//, '/api/').replace(/:(\w+)/g, (_, name: string) => {
    const id = IDS[name]?.(own(ids, name));
    if (id === undefined || /^\.{1,2}$/.test(id)) throw new Error(`browser session ${name} is invalid`);
    return encodeURIComponent(id);
  });
}

const group = exact({
  conversationId,
  name: shownName(limits.groupNameChars),
  color: oneOf(BROWSER_GROUP_COLORS),
});
const control = exact({
  runId,
  takenOver: bool,
  label: orNone(pageWords(limits.labelChars)),
  waiting: orNone(code),
});
const tab = exact({
  tabId,
  order: int(0, 1_000),
  active: bool,
  loading: bool,
  canGoBack: bool,
  canGoForward: bool,
  url: nullable(webAddress),
  title: pageWords(limits.titleChars),
  security: code,
  blockedCode: nullable(code),
  group: nullable(group),
  openedBy: defaulted<'user' | 'vesk' | 'page' | null>(oneOf(['user', 'vesk', 'page']), () => null),
  controlledBy: nullable(control),
});
export type BrowserSessionTab = Read<typeof tab>;

const session = to(
  exact({
    type: is(BROWSER_SESSION_TYPE),
    sessionId,
    plane: code,
    state: code,
    groupKey: nullable(text(140, 6)),
    conversationId: nullable(conversationId),
    nodeId: nullable(nodeId),
    tabs: readable(tab),
    activeTabId: nullable(tabId),
    viewport: exact({ width: int(320, 4_096), height: int(240, 4_096) }),
    cookiePolicy: code,
    urlPolicyTier: is('vesk_driven'),
    audio: is(false),
    createdAt: time,
    lastActivityAt: time,
    idleReclaimAt: nullable(time),
    closedAt: nullable(time),
    closeReason: nullable(code),
    limits: exact({ maxFps: int(1, 30), idleReclaimSeconds: seconds, tabsPerSession: int(1, 32) }),
  }),
  ({ type: _, tabs, activeTabId, ...rest }) => ({
    ...rest,
    tabs: tabs.toSorted((a, b) => a.order - b.order || compareIds(a.tabId, b.tabId)),
    activeTabId: tabs.some(one => one.tabId === activeTabId) ? activeTabId : null,
  }),
);
export type BrowserSession = Read<typeof session>;

const sources = to(
  exact({
    ok: is(true),
    cloud: exact({ available: bool, reason: code }),
    desktops: readable(
      exact({
        nodeId,
        name: nullable(pageWords(64)),
        connected: bool,
        available: bool,
        reason: code,
      }),
      { look: 64 },
    ),
  }),
  ({ cloud, desktops }) => ({ cloud, desktops }),
);
export type BrowserSessionSources = Read<typeof sources>;

const typeless = <T extends { type: string }>(read: Reader<T>): Reader<Omit<T, 'type'>> =>
  to(read, ({ type: _, ...rest }) => rest);

const MAGIC = { jpeg: '/9j/', webp: 'UklGR' } as const;
const pixels = int(1, 4_096);
const frame = typeless(
  where(
    exact({
      type: is(BROWSER_SESSION_EVENT_TYPES.frame),
      sessionId,
      tabId,
      seq: batch,
      format: oneOf(['jpeg', 'webp']),
      data: where(text(limits.frameDataChars, 8), data => /^[A-Za-z0-9+/]+={0,2}$/.test(data)),
      width: pixels,
      height: pixels,
      viewportWidth: pixels,
      viewportHeight: pixels,
      at: time,
    }),
    ({ format, data }) => data.startsWith(MAGIC[format]),
  ),
);
const tabEvent = typeless(
  exact({
    type: is(BROWSER_SESSION_EVENT_TYPES.tab),
    sessionId,
    tab,
    activeTabId: nullable(tabId),
    removed: bool,
  }),
);
const notice = typeless(
  exact({
    type: is(BROWSER_SESSION_EVENT_TYPES.notice),
    sessionId,
    noticeId: orNone(like(BROWSER_SESSION_NOTICE_ID)),
    kind: oneOf(BROWSER_NOTICE_KINDS),
    tabId: nullable(tabId),
    code: orNone(code),
    fileId: orNone(fileId),
    fileName: orNone(pageWords(limits.fileNameChars)),
    bytes: orNone(int(0, 4 * limits.fileBytes)),
    at: time,
  }),
);
const inputEcho = typeless(
  exact({ type: is(BROWSER_SESSION_EVENT_TYPES.inputEcho), sessionId, tabId, seq: batch, at: time }),
);
const point = exact({ x: fraction, y: fraction });
const cursor = typeless(
  exact({
    type: is(BROWSER_SESSION_EVENT_TYPES.cursor),
    sessionId,
    runId,
    tabRef: exact({ tabId, groupId: nullable(conversationId) }),
    seq: int(1, 100_000),
    kind: oneOf(IN_APP_BROWSER_CURSOR_KINDS),
    from: orNone(point),
    to: point,
    label: shownLine(limits.labelChars),
    at: msTime,
  }),
);
const closed = typeless(
  exact({
    type: is(BROWSER_SESSION_EVENT_TYPES.closed),
    sessionId,
    reason: code,
  }),
);

const inputBatch = exact({ tabId, seq: batch, events: list(browserViewerInput, BROWSER_VIEWER_INPUT_EVENTS, 1) });
const inputAnswer = to(
  exact({ ok: is(true), accepted: int(0, BROWSER_VIEWER_INPUT_EVENTS), seq: batch, takeover: bool }),
  ({ ok: _, ...rest }) => rest,
);

const readBareSession = orNull(session);
/** The session of an answer that wraps it, or that is the session itself. */
export function readBrowserSession(value: unknown): BrowserSession | null {
  const wrapped = isRecord(value) ? own(value, 'session') : undefined;
  return readBareSession(isRecord(wrapped) ? wrapped : value);
}
export const readBrowserSessionTab = orNull(tab);
export const readBrowserSessionSources = orNull(sources);
export const readBrowserSessionFrame = orNull(frame);
export const readBrowserSessionTabEvent = orNull(tabEvent);
export const readBrowserSessionNoticeEvent = orNull(notice);
export const readBrowserSessionInputEchoEvent = orNull(inputEcho);
export const readBrowserSessionCursorEvent = orNull(cursor);
export const readBrowserSessionClosedEvent = orNull(closed);
export const readBrowserSessionInputEvent = orNull(browserViewerInput);
export const readBrowserSessionInputBatch = orNull(inputBatch);
export const readBrowserSessionInputAnswer = orNull(inputAnswer);

const EVENT_READERS = {
  frame: readBrowserSessionFrame,
  tab: readBrowserSessionTabEvent,
  notice: readBrowserSessionNoticeEvent,
  inputEcho: readBrowserSessionInputEchoEvent,
  cursor: readBrowserSessionCursorEvent,
  closed: readBrowserSessionClosedEvent,
} as const;
type Kind = keyof typeof EVENT_READERS;
export type BrowserSessionEvent = {
  [K in Kind]: { kind: K; event: NonNullable<ReturnType<(typeof EVENT_READERS)[K]>> };
}[Kind];

/** Whatever the stream of a session tells; null for what does not read. */
export function readBrowserSessionEvent(value: unknown): BrowserSessionEvent | null {
  const type = isRecord(value) ? own(value, 'type') : null;
  const kind = (Object.keys(EVENT_READERS) as Kind[]).find(one => BROWSER_SESSION_EVENT_TYPES[one] === type);
  const event = kind && EVENT_READERS[kind](value);
  return event ? ({ kind, event } as BrowserSessionEvent) : null;
}

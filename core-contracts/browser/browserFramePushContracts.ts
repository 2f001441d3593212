/**
 * What passes between this computer and Core while somebody elsewhere watches and drives the in-app browser.
 * `RUNNER_BROWSER_FRAMES_PATH`, `CODE`, and all of `BROWSER_FRAME_PUSH_LIMITS` but `framesPerPush`, are assumed.
 */
import { exact, isRecord, list, nullable, optional, orNull, type Read, variants } from '../../shared/reading/read.ts';
import { bool, count, cut, int, is, like, oneOf } from '../../shared/reading/values.ts';
import { ID_FORMS } from '../ids.ts';
import { routes } from '../routes.ts';
import { IN_APP_BROWSER_TAB_ID } from '../run-step-facts/browser/browserAction.ts';
import { webAddress } from './forms.ts';
import { BROWSER_GROUP_COLORS, BROWSER_SESSION_ID } from './session.ts';
import { BROWSER_VIEWER_INPUT_EVENTS, type BrowserViewerInput, browserViewerInput } from './viewerInput.ts';

const pushRoutes = routes('gateway', {
  frames: { methods: ['POST'], path: '/v2/device-nodes/desktop/browser-frames' },
});
export const RUNNER_BROWSER_FRAMES_PATH = pushRoutes.frames.path();

export const BROWSER_FRAME_PUSH_LIMITS = Object.freeze({
  tabs: 50,
  framesPerPush: 8,
  inputAcks: 64,
  titleChars: 200,
  groupNameChars: 80,
  frameBytes: 1024 * 1024,
  imagePx: 4_096,
  inputEvents: BROWSER_VIEWER_INPUT_EVENTS,
  maxFps: 30,
  presenceSecondsMax: 300,
  deliveries: 32,
});

export const BROWSER_FRAME_PUSH_GROUP_COLORS = BROWSER_GROUP_COLORS;
export const BROWSER_FRAME_PUSH_NAVIGATION_ACTIONS = ['navigate', 'back', 'forward', 'reload', 'stop'] as const;
export const BROWSER_FRAME_PUSH_REASONS = ['no_viewer', 'switch_off', 'remote_control_off'] as const;

export const TAB_ID = IN_APP_BROWSER_TAB_ID;
export const CONVERSATION_ID = ID_FORMS.conversationId;
export const SESSION_ID = BROWSER_SESSION_ID;
export const CODE = /^[A-Za-z0-9_.:-]{1,128}$/;
export const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/;

/** The Windows codes of the keys that have a name. */
export const KEY_CODES: Readonly<Record<string, number>> = Object.freeze({
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Shift: 16,
  Control: 17,
  Alt: 18,
  Pause: 19,
  CapsLock: 20,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  PrintScreen: 44,
  Insert: 45,
  Delete: 46,
  Meta: 91,
  ContextMenu: 93,
  NumLock: 144,
  ScrollLock: 145,
  ';': 186,
  ':': 186,
  '=': 187,
  '+': 187,
  ',': 188,
  '<': 188,
  '-': 189,
  _: 189,
  '.': 190,
  '>': 190,
  '/': 191,
  '?': 191,
  '`': 192,
  '~': 192,
  '[': 219,
  '{': 219,
  '\\': 220,
  '|': 220,
  ']': 221,
  '}': 221,
  "'": 222,
  '"': 222,
  ...Object.fromEntries(Array.from({ length: 24 }, (_, at) => [`F${at + 1}`, 112 + at])),
});

const oneLine = (value: unknown, max: number) =>
  cut(typeof value === 'string' ? value.replace(/[\u0000-\u001f\u007f-\u009f\s]+/g, ' ') : '', max);
const textLike = (form: RegExp, value: unknown): string | null =>
  typeof value === 'string' && form.test(value) ? value : null;

/** How safe a tab's connection is, in Core's words. An address that Core does not get has none. */
export function browserFramePushSecurity(security: unknown, url: string | null) {
  if (security === 'blocked' || security === 'certificate_error' || security === 'dangerous') return 'dangerous';
  if (url === null) return 'none';
  return url.startsWith('https:') ? 'secure' : 'insecure';
}

function pushedGroup(group: unknown) {
  const { conversationId, name, color } = isRecord(group) ? group : {};
  const id = textLike(CONVERSATION_ID, conversationId);
  const shown = oneLine(name, BROWSER_FRAME_PUSH_LIMITS.groupNameChars).trim();
  const known = BROWSER_FRAME_PUSH_GROUP_COLORS.find(one => one === color);
  return id === null || shown === '' || known === undefined ? null : { conversationId: id, name: shown, color: known };
}

export interface PushedTabSource {
  tabId: unknown;
  url?: unknown;
  title?: unknown;
  loading?: unknown;
  canGoBack?: unknown;
  canGoForward?: unknown;
  security?: unknown;
  blockedCode?: unknown;
  active?: unknown;
  order?: unknown;
  group?: unknown;
  openedBy?: unknown;
}

/** A tab as Core is told of it; null for one that Core could not name. */
export function buildBrowserFramePushTab(input: PushedTabSource) {
  const tabId = textLike(TAB_ID, input.tabId);
  if (tabId === null) return null;
  const url = webAddress(input.url) ?? null;
  const { order, openedBy } = input;
  const place = typeof order === 'number' && !Number.isNaN(order) ? Math.trunc(order) : 0;
  return {
    tabId,
    url,
    title: oneLine(input.title, BROWSER_FRAME_PUSH_LIMITS.titleChars),
    loading: input.loading === true,
    canGoBack: input.canGoBack === true,
    canGoForward: input.canGoForward === true,
    security: browserFramePushSecurity(input.security, url),
    blockedCode: textLike(CODE, input.blockedCode),
    active: input.active === true,
    order: Math.min(Math.max(place, 0), 1_000),
    group: pushedGroup(input.group),
    openedBy: openedBy === 'vesk' || openedBy === 'page' ? openedBy : 'user',
  };
}
export type PushedTab = NonNullable<ReturnType<typeof buildBrowserFramePushTab>>;

export interface PushedFrameSource {
  tabId: string;
  seq: number;
  data: string;
  width: number;
  height: number;
  viewportWidth: number;
  viewportHeight: number;
  /** Milliseconds since the epoch. */
  at: number;
}

/** One picture of a page, as a JPEG file; null for what Core would refuse. */
export function buildBrowserFramePushFrame(input: PushedFrameSource) {
  const { tabId, seq, data, at } = input;
  const sizes = [input.width, input.height, input.viewportWidth, input.viewportHeight].map(Math.round);
  const [width = 0, height = 0, viewportWidth = 0, viewportHeight = 0] = sizes;
  const { frameBytes, imagePx } = BROWSER_FRAME_PUSH_LIMITS;
  const fits =
    textLike(TAB_ID, tabId) !== null &&
    Number.isSafeInteger(seq) &&
    seq >= 1 &&
    typeof data === 'string' &&
    data.length >= 8 &&
    data.length <= Math.ceil(frameBytes / 3) * 4 &&
    data.startsWith('/9j/') &&
    BASE64.test(data) &&
    sizes.every(size => size >= 1 && size <= imagePx) &&
    Math.abs(at) <= 8.64e15;
  if (!fits) return null;
  const taken = new Date(at).toISOString();
  return { tabId, seq, format: 'jpeg' as const, data, width, height, viewportWidth, viewportHeight, at: taken };
}
export type PushedFrame = NonNullable<ReturnType<typeof buildBrowserFramePushFrame>>;

export interface InputAck {
  sessionId: string;
  tabId: string;
  seq: number;
}

export function buildBrowserFramePushRequest(of: {
  tabs: readonly PushedTab[];
  frames: readonly PushedFrame[];
  inputAcks: readonly InputAck[];
}) {
  const { tabs, framesPerPush, inputAcks } = BROWSER_FRAME_PUSH_LIMITS;
  return {
    protocolVersion: 1,
    tabs: of.tabs.slice(0, tabs),
    frames: of.frames.slice(0, framesPerPush),
    inputAcks: of.inputAcks.slice(0, inputAcks),
  };
}

const sessionId = like(SESSION_ID);
const tabId = like(TAB_ID);
const delivery = variants('kind', {
  input: exact({
    kind: is('input'),
    sessionId,
    tabId,
    seq: int(1),
    events: list(browserViewerInput, BROWSER_FRAME_PUSH_LIMITS.inputEvents, 1),
  }),
  navigate: exact({
    kind: is('navigate'),
    sessionId,
    tabId,
    action: oneOf(BROWSER_FRAME_PUSH_NAVIGATION_ACTIONS),
    url: optional(webAddress),
  }),
  'tab.open': exact({ kind: is('tab.open'), sessionId, url: nullable(webAddress) }),
  'tab.close': exact({ kind: is('tab.close'), sessionId, tabId }),
  'tab.activate': exact({ kind: is('tab.activate'), sessionId, tabId }),
});
export type BrowserFramePushDelivery = Read<typeof delivery>;
export const readBrowserFramePushDelivery = orNull(delivery);
export const readInputEvent = orNull(browserViewerInput);

const response = exact({
  ok: is(true),
  accepted: bool,
  reason: optional(oneOf(BROWSER_FRAME_PUSH_REASONS)),
  viewers: count,
  maxFps: int(0, BROWSER_FRAME_PUSH_LIMITS.maxFps),
  presenceSeconds: int(1, BROWSER_FRAME_PUSH_LIMITS.presenceSecondsMax),
  deliveries: list((value: unknown) => value ?? null, BROWSER_FRAME_PUSH_LIMITS.deliveries),
});

/** Core's answer to a push; unreadable deliveries are left out and counted. */
export function readBrowserFramePushResponse(value: unknown) {
  const read = response(value);
  if (read === undefined) return null;
  const deliveries = read.deliveries.map(one => readBrowserFramePushDelivery(one)).filter(one => one !== null);
  return {
    accepted: read.accepted,
    reason: read.reason ?? null,
    viewers: read.viewers,
    maxFps: read.maxFps,
    deliveries,
    droppedDeliveries: read.deliveries.length - deliveries.length,
    presenceSeconds: read.presenceSeconds,
  };
}
export type BrowserFramePushAnswer = NonNullable<ReturnType<typeof readBrowserFramePushResponse>>;

const CTRL_OR_META = 2 | 4;

export function cdpKeyEventParams(event: Extract<BrowserViewerInput, { kind: 'key' }>) {
  const { type, key, code, modifiers = 0 } = event;
  const isPrintable = key.length === 1;
  const isDown = type === 'down';
  const named = Object.hasOwn(KEY_CODES, key) ? KEY_CODES[key] : undefined;
  const virtualCode = named ?? (isPrintable ? key.toUpperCase().charCodeAt(0) : undefined);
  const types = key === 'Enter' ? '\r' : isPrintable && (modifiers & CTRL_OR_META) === 0 ? key : undefined;
  return {
    type: isDown ? (isPrintable ? 'keyDown' : 'rawKeyDown') : 'keyUp',
    key,
    modifiers,
    ...(code !== undefined && { code }),
    ...(virtualCode !== undefined && { windowsVirtualKeyCode: virtualCode, nativeVirtualKeyCode: virtualCode }),
    ...(isDown && types !== undefined && { text: types }),
  };
}

const MOUSE = { move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased' } as const;

/** The command of the debugging protocol that does what a viewer did, in a viewport of this size. */
export function cdpInputCommand(
  event: BrowserViewerInput,
  viewport: { width: number; height: number },
): { method: string; params: Record<string, unknown> } {
  if (event.kind === 'text' || event.kind === 'paste') {
    return { method: 'Input.insertText', params: { text: event.text } };
  }
  if (event.kind === 'key') return { method: 'Input.dispatchKeyEvent', params: cdpKeyEventParams(event) };
  const along = (ratio: number, size: number) => Math.round(Math.min(Math.max(ratio, 0), 1) * size);
  const at = { x: along(event.x, viewport.width), y: along(event.y, viewport.height), modifiers: event.modifiers ?? 0 };
  const mouse = (params: object) => ({ method: 'Input.dispatchMouseEvent', params: { ...at, ...params } });
  if (event.kind === 'wheel') return mouse({ type: 'mouseWheel', deltaX: event.deltaX, deltaY: event.deltaY });
  const { type, button = 'left', clickCount = 1 } = event;
  return mouse({
    type: MOUSE[type],
    ...(type === 'move' ? { button: 'none', clickCount: 0 } : { button, clickCount }),
  });
}

/** What the companion does with each request of the application, on the played desktop. */
import { createHash } from 'node:crypto';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { encodePng } from '../electron/surfaces/image/codec.ts';
import { BANNER, type PlayedDesktop } from './desktop/desktop.ts';
import { drawOneWindow } from './desktop/draw.ts';
import { type App, type Element, isText, placedRect, type Rect, type Window } from './desktop/parts.ts';
import { namedKey } from './keys.ts';

/** Each with the feature that a helper announces for it; null for those that every helper has. */
const FEATURES = {
  info: null,
  'get-permissions': null,
  'request-permission': null,
  'input-activity': 'input-activity',
  'frontmost-app': 'frontmost-app',
  'capture-window': 'capture-window',
  click: null,
  'type-text': null,
  'ensure-ascii-input': 'input-source',
  'select-input-source': 'input-source',
  'press-key': null,
  scroll: null,
  'ax-tree': 'ax-elements',
  'ax-press': 'ax-elements',
  'ax-set-value': 'ax-elements',
  'ax-focused': 'ax-focused',
  'list-windows': null,
  'windows-list': 'window-ops',
  'window-op': 'window-ops',
  'ax-find': 'ax-find',
  drag: 'drag',
  'menu-select': 'menu-path',
  'file-dialog': 'file-dialog',
  'paste-text': 'paste-text',
} as const;
export type CompanionMethod = keyof typeof FEATURES;

export const COMPANION_FEATURES: readonly string[] = [
  ...new Set(Object.values(FEATURES).filter(feature => feature !== null)),
  'click-count',
  'press-key-modifiers',
  'type-text-keycodes',
];

export const needs = (method: string): string | null | undefined => FEATURES[method as CompanionMethod];

const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));
const whole = ({ x, y, width, height }: Rect) => ({ x, y, w: width, h: height });
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
const text = (value: unknown) => (typeof value === 'string' ? value : '');
const REFUSED = { ok: false, code: 'permission-denied' };

/** Hands an element out so that it is found again, or known to be another one by now. */
const signature = ({ role, title }: Element) =>
  createHash('sha256').update(`${role}/${title}`).digest('hex').slice(0, 8);
const refOf = (app: App, window: Window, element: Element) =>
  `ax1:${app.pid}:${signature(element)}:${app.windows.indexOf(window)}.${window.elements.indexOf(element)}`;

function found(desktop: PlayedDesktop, ref: unknown): { window: Window; element: Element } | string {
  const [, pid, signed, path = ''] = text(ref).split(':');
  const app = desktop.apps.find(one => `${one.pid}` === pid);
  if (!app) return 'stale-app';
  const [windowAt, elementAt] = path.split('.').map(Number);
  const window = app.windows[windowAt!];
  if (!window) return 'no-window';
  const element = window.elements[elementAt!];
  return element && signature(element) === signed ? { window, element } : 'stale-ref';
}

const described = (element: Element | null | undefined) =>
  element ? { role: element.role, title: element.title, label: element.title } : null;

/** Answers as the helper would; a thrown error is its own error. */
export async function answerRequest(
  desktop: PlayedDesktop,
  method: CompanionMethod,
  params: JsonRecord,
): Promise<unknown> {
  const { accessibility, screenCapture } = desktop.permissions;
  const front = desktop.front;
  const frontWindow = front?.windows.at(-1);
  const point = { x: number(params['x']), y: number(params['y']) };
  const delivered = (act: () => unknown) => {
    if (!accessibility) return { ok: false };
    act();
    return { ok: true };
  };
  const onElement = (act: (of: { window: Window; element: Element }) => string | null) => {
    if (!accessibility) return { ...REFUSED, role: null };
    const target = found(desktop, params['ref']);
    const code = typeof target === 'string' ? target : act(target);
    const role = typeof target === 'string' ? null : target.element.role;
    return code === null ? { ok: true, role } : { ok: false, code, role };
  };

  switch (method) {
    case 'get-permissions':
      return {
        accessibility: accessibility ? 'granted' : 'denied',
        'screen-capture': screenCapture ? 'granted' : 'denied',
      };
    case 'request-permission': {
      const has = params['kind'] === 'screen-capture' ? screenCapture : accessibility;
      return { state: has ? 'granted' : 'denied' };
    }
    case 'input-activity':
      return desktop.inputAgo();
    case 'frontmost-app': {
      const { pid, bundleId, name } = front ?? desktop.own;
      return { pid, bundleId, name, bundleName: name, fileName: `${name}.app` };
    }
    case 'capture-window': {
      const { bundleId, pid } = params;
      const app = desktop.apps.find(one => one.bundleId === bundleId || one.pid === pid);
      const window = app?.windows.at(-1);
      if (!screenCapture || !window) throw new Error(screenCapture ? 'There is no such window.' : 'permission-denied');
      const { scaleFactor } = displayOf(desktop, window.frame);
      return {
        bytesBase64: encodePng(drawOneWindow(desktop, window, scaleFactor)).toString('base64'),
        bounds: window.frame,
      };
    }
    case 'click':
      return delivered(() => desktop.click(point, { isRight: params['button'] === 'right' }));
    case 'type-text': {
      if (!accessibility) return { ok: false };
      for (const character of text(params['text'])) {
        // An input method keeps the letters to itself.
        if (desktop.takesAscii) desktop.type(character);
        await wait(2);
      }
      return { ok: true };
    }
    case 'paste-text':
      return delivered(() => desktop.type(text(params['text'])));
    case 'ensure-ascii-input': {
      if (desktop.takesAscii)
        return { ok: true, switched: false, previousId: desktop.inputSource, currentId: desktop.inputSource };
      const previousId = desktop.switchInputSource();
      return { ok: true, switched: true, previousId, currentId: desktop.inputSource };
    }
    case 'select-input-source':
      desktop.switchInputSource(text(params['id']));
      return { ok: true };
    case 'press-key': {
      if (!accessibility) return { ok: false };
      const modifiers = Array.isArray(params['modifiers']) ? params['modifiers'].map(text) : [];
      await desktop.pressKey(namedKey(params['key'], params['keyCode']), modifiers);
      return { ok: true };
    }
    case 'scroll':
      return delivered(() => desktop.moveTo(point));
    case 'ax-tree': {
      const of = front && { bundleId: front.bundleId, name: front.name, pid: front.pid };
      const unavailable = (reason: string) => ({ status: 'unavailable', reason, ...(of && { app: of }) });
      if (!accessibility) return unavailable('permission_denied');
      if (!front) return unavailable('self_app');
      if (!frontWindow) return unavailable('no_window');
      const most = number(params['maxElements']) || Number.POSITIVE_INFINITY;
      return {
        status: 'ok',
        app: of,
        windowTitle: frontWindow.title,
        truncated: frontWindow.elements.length > most,
        elements: frontWindow.elements.slice(0, most).map(element => ({
          ref: refOf(front, frontWindow, element),
          role: element.role,
          title: element.title,
          ...(element.role === 'AXSecureTextField' ? { redacted: true } : { value: element.value ?? '' }),
          frame: whole(placedRect(frontWindow, element)),
          depth: 1,
          press: element.role === 'AXButton' || element.role === 'AXCheckBox',
          settable: isText(element),
          enabled: element.enabled !== false,
        })),
      };
    }
    case 'ax-press':
      return onElement(({ window, element }) => {
        if (element.role !== 'AXButton' && element.role !== 'AXCheckBox') return 'no-press-action';
        desktop.press(element, window);
        return null;
      });
    case 'ax-set-value':
      return onElement(({ element }) => {
        if (element.role === 'AXSecureTextField') return 'secure-field';
        if (!isText(element)) return 'not-settable';
        element.value = text(params['text']);
        desktop.focus(element);
        desktop.changed();
        return null;
      });
    case 'ax-focused': {
      if (!accessibility) return { status: 'unavailable', reason: 'permission_denied' };
      const hit = 'x' in params ? desktop.at(point) : null;
      const owner = hit?.own ? desktop.own : hit?.app;
      const element = hit && !hit.own ? described(hit.element) : null;
      return {
        status: 'ok',
        focused: described(desktop.focused),
        at: owner ? { ...element, pid: owner.pid, bundleId: owner.bundleId } : null,
      };
    }
    case 'list-windows':
      return {
        windows: [
          ...desktop.windows().map(({ app, window }) => ({ ownerName: app.name, bounds: whole(window.frame) })),
          ...(desktop.notification ? [{ ownerName: 'Notification Center', bounds: whole(BANNER) }] : []),
        ],
      };
    case 'windows-list':
      return {
        windows: [
          ...(front ? [] : ownWindows(desktop)),
          ...desktop
            .windows()
            .map(({ app, window }) => ({
              pid: app.pid,
              windowId: window.id,
              ...whole(window.frame),
              bundleId: app.bundleId,
              appName: app.name,
              title: window.title,
              frontmost: app === front && window === frontWindow,
            }))
            .reverse(),
          ...(front ? ownWindows(desktop) : []),
        ],
        truncated: false,
      };
    case 'window-op': {
      if (!accessibility) return REFUSED;
      const app = desktop.apps.find(({ pid }) => pid === params['pid']);
      const window = app?.windows.find(({ id }) => id === params['windowId']);
      if (!app || !window) return { ok: false, code: 'window-not-found' };
      if (params['op'] === 'focus') desktop.raise(app, window);
      if (params['op'] === 'move') Object.assign(window.frame, point);
      if (params['op'] === 'resize') {
        Object.assign(window.frame, { width: number(params['width']), height: number(params['height']) });
      }
      desktop.changed();
      return {
        ok: true,
        frame: whole(window.frame),
        frontmost: desktop.front === app && app.windows.at(-1) === window,
      };
    }
    case 'ax-find': {
      if (!accessibility) return { status: 'unavailable', reason: 'permission_denied' };
      if (!frontWindow) return { status: 'unavailable', reason: front ? 'no_window' : 'self_app' };
      const wanted = text(params['text']).toLowerCase();
      const isThere = frontWindow.elements.some(({ role, title, value = '' }) => {
        if (params['role'] !== undefined && role !== params['role']) return false;
        const seen = params['mode'] === 'text' && role !== 'AXSecureTextField' ? `${title}\n${value}` : title;
        return seen.toLowerCase().includes(wanted);
      });
      return { status: 'ok', found: isThere };
    }
    case 'drag': {
      if (!accessibility) return { ok: false };
      const from = { x: number(params['fromX']), y: number(params['fromY']) };
      const to = { x: number(params['toX']), y: number(params['toY']) };
      const hit = desktop.at(from);
      await wait(number(params['durationMs']));
      desktop.click(from);
      if (hit && !hit.own && !hit.element) {
        hit.window.frame.x += to.x - from.x;
        hit.window.frame.y += to.y - from.y;
      }
      desktop.moveTo(to);
      desktop.changed();
      return { ok: true };
    }
    case 'menu-select': {
      if (!accessibility) return REFUSED;
      const app = desktop.apps.find(({ pid }) => pid === params['pid']) ?? front;
      const path = Array.isArray(params['path']) ? params['path'].map(text) : [];
      const chosen = app ? desktop.chooseMenu(app, path) : 'item-not-found';
      return typeof chosen === 'string' ? { ok: false, code: chosen } : { ok: true, path: chosen };
    }
    case 'file-dialog': {
      if (!accessibility) return REFUSED;
      if (!frontWindow?.dialog) return { ok: false, code: 'no-dialog' };
      return desktop.goToFolder(frontWindow, text(params['path']))
        ? { ok: true, dialog: 'sheet', method: 'paste', closed: false }
        : { ok: false, code: 'folder-not-found' };
    }
    case 'info':
      return { name: 'veskbrell-companion', capabilities: COMPANION_FEATURES };
  }
}

function ownWindows({ own, front }: PlayedDesktop) {
  return own
    .list()
    .map(({ id, title, frame }, at, all) => ({
      pid: own.pid,
      windowId: id,
      ...whole(frame),
      bundleId: own.bundleId,
      appName: own.name,
      title,
      frontmost: front === null && at === all.length - 1,
    }))
    .reverse();
}

export function displayOf(desktop: PlayedDesktop, { x, y, width, height }: Rect) {
  const middle = { x: x + width / 2, y: y + height / 2 };
  const holdsMiddle = ({ bounds }: { bounds: Rect }) =>
    middle.x >= bounds.x &&
    middle.x < bounds.x + bounds.width &&
    middle.y >= bounds.y &&
    middle.y < bounds.y + bounds.height;
  return desktop.displays.find(holdsMiddle) ?? desktop.displays[0]!;
}

export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

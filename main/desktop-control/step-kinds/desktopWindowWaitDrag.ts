/** Windows, waits, drags, menus and file dialogs: what a step does on the desktop beyond clicks and keys. */
import { isRecord, type JsonRecord, own, record } from '../../../shared/reading/read.ts';
import { int } from '../../../shared/reading/values.ts';
import { AX_ROLE } from '../companion/answers.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';

export const DESKTOP_DC16_LIMITS = {
  windows: 100,
  titleChars: 200,
  waitMinMs: 500,
  waitMaxMs: 30_000,
  waitPollMs: 500,
  menuPathItems: 8,
} as const;
const APP_NAME_CHARS = 120;
const MENU_ITEM_CHARS = 120;
const WAIT_TEXT_CHARS = 200;
const MAX_BUNDLE_ID = 256;
const WAIT_DEFAULT_MS = 10_000;
const MAX_POLLS = 1000;
const DRAG_MS = 450;

/** With what a step is done. */
export interface DesktopDc16Operations {
  /** Whether the companion offers it. */
  supports(feature: string): boolean;
  helper(method: string, params: JsonRecord): Promise<unknown>;
  /** Throws once the step has to stop. */
  checkpoint(): void;
  /** Whether an app is this application itself. */
  isSelf(app: { pid: number | null; bundleId: string | null }): boolean;
  /** "granted" when the companion may act. */
  accessibility(): Promise<string>;
  frontmost(): Promise<{ pid: number | null; bundleId: string | null }>;
  /** A display as a few grey cells; null where pictures cannot be read. */
  glance(displayId: number | undefined): Promise<readonly number[] | null>;
  /** Whether two glances differ by more than noise. */
  hasChanged(before: readonly number[], after: readonly number[]): boolean;
  now(): number;
  wait(ms: number): Promise<void>;
}

const fail = (code: string, message: string) => new DesktopControlError(code, message);
const invalid = (message: string) => fail('desktop_control_params_invalid', message);
const noPermission = () => fail('desktop_permission_accessibility_required', 'Accessibility permission is required.');

/** On one line, and so many characters long; null for nothing. */
function clip(value: unknown, max: number): string | null {
  if (typeof value !== 'string') return null;
  const line = value.replace(/[\s\u0000-\u001f\u007f]+/g, ' ').trim();
  const characters = [...line];
  return (characters.length > max ? characters.slice(0, max).join('').trim() : line) || null;
}

const isAllowed = async ({ accessibility }: Pick<DesktopDc16Operations, 'accessibility'>) =>
  (await accessibility().catch(() => '')) === 'granted';

/** What a failed call of the companion comes to, unless that is known better. It is never repeated. */
async function call(ops: DesktopDc16Operations, method: string, params: JsonRecord, failure: DesktopControlError) {
  ops.checkpoint();
  let answer: unknown;
  try {
    answer = await ops.helper(method, params);
  } catch (error) {
    throw error instanceof DesktopControlError ? error : failure;
  }
  return isRecord(answer) ? answer : {};
}

/** The code of a refusal, by the companion's own word for it. */
function refused(answer: JsonRecord, codes: Readonly<Record<string, string>>, other: string, message: string) {
  const code = own(answer, 'code');
  const known = { 'permission-denied': 'desktop_permission_accessibility_required', ...codes };
  return fail((own(known, String(code)) as string | undefined) ?? other, message);
}

const place = int(-32_767, 32_767);
const size = int(1, 65_535);
const readWindow = record({ pid: int(1), windowId: int(0), x: place, y: place, w: size, h: size });

export interface DesktopWindow {
  ref: string;
  app: { name: string | null; bundleId: string | null; pid: number };
  title: string | null;
  frame: { x: number; y: number; width: number; height: number };
  frontmost: boolean;
}
export interface DesktopWindowList {
  windows: DesktopWindow[];
  truncated: boolean;
}

export function shapeWindowList(raw: unknown, isSelf: DesktopDc16Operations['isSelf']): DesktopWindowList {
  const answer = isRecord(raw) ? raw : {};
  const listed = own(answer, 'windows');
  const windows: DesktopWindow[] = [];
  for (const entry of Array.isArray(listed) ? listed : []) {
    const read = readWindow(entry);
    if (!read) continue;
    const { pid, windowId, x, y, w, h } = read;
    const id = own(entry, 'bundleId');
    const bundleId = typeof id === 'string' && id.length <= MAX_BUNDLE_ID ? id.trim() || null : null;
    if (isSelf({ pid, bundleId })) continue;
    if (windows.length === DESKTOP_DC16_LIMITS.windows) return { windows, truncated: true };
    windows.push({
      ref: `win1:${pid}:${windowId}`,
      app: { name: clip(own(entry, 'appName'), APP_NAME_CHARS), bundleId, pid },
      title: clip(own(entry, 'title'), DESKTOP_DC16_LIMITS.titleChars),
      frame: { x, y, width: w, height: h },
      frontmost: own(entry, 'frontmost') === true,
    });
  }
  return { windows, truncated: own(answer, 'truncated') === true };
}

export async function listDesktopWindows(ops: DesktopDc16Operations): Promise<DesktopWindowList> {
  const code = 'desktop_window_ops_unavailable';
  if (!ops.supports('window-ops')) throw fail(code, 'This desktop cannot list windows yet.');
  const answer = await call(ops, 'windows-list', {}, fail(code, 'The window list could not be read.'));
  return shapeWindowList(answer, ops.isSelf);
}

const WINDOW_REF = /^win1:([1-9]\d{0,9}):(\d{1,10})$/;
/** The values that an operation takes. */
const WINDOW_OPS: Readonly<Record<string, readonly string[]>> = {
  focus: [],
  move: ['x', 'y'],
  resize: ['width', 'height'],
};
const readFrame = record({ x: int(), y: int(), w: int(1), h: int(1) });

export async function operateDesktopWindow(ops: DesktopDc16Operations, window: unknown) {
  if (!ops.supports('window-ops')) {
    throw fail('desktop_window_ops_unavailable', 'This desktop cannot operate windows yet.');
  }
  const given = isRecord(window) ? window : {};
  const ref = String(own(given, 'ref') ?? '');
  const [, pidText, windowIdText] = WINDOW_REF.exec(ref) ?? [];
  const op = Object.keys(WINDOW_OPS).find(known => known === own(given, 'op'));
  if (pidText === undefined || !op) throw invalid('The window operation is invalid.');
  if (!(await isAllowed(ops))) throw noPermission();
  const pid = Number(pidText);
  if (ops.isSelf({ pid, bundleId: null })) {
    throw fail('desktop_window_not_found', 'VeskBrell’s own windows are not operated.');
  }
  const values = WINDOW_OPS[op]!.map(key => [key, own(given, key)] as const);
  if (!values.every(([, value]) => Number.isSafeInteger(value))) throw invalid('The window frame is invalid.');
  const params = { pid, windowId: Number(windowIdText), op, ...Object.fromEntries(values) };
  const code = 'desktop_window_op_failed';
  const answer = await call(ops, 'window-op', params, fail(code, 'The window could not be operated.'));
  if (own(answer, 'ok') !== true) {
    const codes = { 'window-not-found': 'desktop_window_not_found' };
    throw refused(answer, codes, code, 'The window operation did not apply.');
  }
  const frame = readFrame(own(answer, 'frame'));
  return {
    ref,
    op,
    frame: frame ? { x: frame.x, y: frame.y, width: frame.w, height: frame.h } : null,
    frontmost: own(answer, 'frontmost') === true,
  };
}

const WAITS = ['element', 'text', 'change'] as const;
const SELF = 'self_app';

export interface DesktopWait {
  for: (typeof WAITS)[number];
  met: boolean;
  elapsedMs: number;
  polls: number;
  /** Why it could not be told. */
  unavailable?: string;
}
/** True when it holds, false when it doesn't, and a word where nobody can tell. */
type Poll = () => Promise<boolean | string>;

/** Looks again and again until the condition holds or the time is over. */
export async function waitOnDesktop(
  ops: DesktopDc16Operations,
  wait: unknown,
  displayId?: number,
): Promise<DesktopWait> {
  const { waitMinMs, waitMaxMs, waitPollMs } = DESKTOP_DC16_LIMITS;
  const given = isRecord(wait) ? wait : {};
  const what = WAITS.find(known => known === own(given, 'for'));
  if (!what) throw invalid('The wait condition is invalid.');
  const asked = own(given, 'timeoutMs');
  const timeoutMs = Math.min(
    waitMaxMs,
    Math.max(waitMinMs, Number.isSafeInteger(asked) ? Number(asked) || WAIT_DEFAULT_MS : WAIT_DEFAULT_MS),
  );
  const startedAt = ops.now();
  let polls = 0;
  const end = (met: boolean, unavailable?: string): DesktopWait => ({
    for: what,
    met,
    elapsedMs: Math.max(0, Math.round(ops.now() - startedAt)),
    polls: Math.max(1, polls),
    ...(unavailable !== undefined && { unavailable }),
  });
  const poll = what === 'change' ? await changePoll(ops, displayId) : await findPoll(ops, what, given);
  if (typeof poll === 'string') return end(false, poll);
  for (;;) {
    ops.checkpoint();
    polls++;
    const told = await poll();
    if (told === true) return end(true);
    if (typeof told === 'string' && told !== SELF) return end(false, told);
    if (ops.now() - startedAt + waitPollMs > timeoutMs || polls >= MAX_POLLS) {
      // The person may have switched back until then.
      return told === SELF ? end(false, SELF) : end(false);
    }
    await ops.wait(waitPollMs);
  }
}

async function changePoll(ops: DesktopDc16Operations, displayId: number | undefined): Promise<Poll | string> {
  const before = await ops.glance(displayId);
  if (!before) return 'no_image_codec';
  return async () => {
    const after = await ops.glance(displayId);
    return after !== null && ops.hasChanged(before, after);
  };
}

async function findPoll(ops: DesktopDc16Operations, mode: string, given: JsonRecord): Promise<Poll | string> {
  if (!ops.supports('ax-find')) throw fail('desktop_wait_unavailable', 'This desktop cannot wait for screen text yet.');
  const text = clip(own(given, 'text'), WAIT_TEXT_CHARS);
  if (text === null) throw invalid('The wait needs its text.');
  const role = own(given, 'role');
  const params = { text, mode, ...(typeof role === 'string' && AX_ROLE.test(role) && { role }) };
  if (!(await isAllowed(ops))) return 'permission_denied';
  const isGoneWanted = own(given, 'gone') === true;
  return async () => {
    const front = await ops.frontmost().catch(() => null);
    if (front && ops.isSelf(front)) return SELF;
    const answer = await ops.helper('ax-find', params).catch(() => null);
    if (!isRecord(answer)) return false;
    if (own(answer, 'status') !== 'ok') {
      const reason = own(answer, 'reason');
      return typeof reason === 'string' && /^[a-z_]{1,64}$/.test(reason) ? reason : 'error';
    }
    return (own(answer, 'found') === true) !== isGoneWanted;
  };
}

interface Point {
  x: number;
  y: number;
}

export async function dragOnDesktop(ops: DesktopDc16Operations, from: Point, to: Point): Promise<void> {
  if (!ops.supports('drag')) throw fail('desktop_drag_unavailable', 'This desktop cannot drag yet.');
  const failure = fail('desktop_drag_failed', 'The drag was not delivered.');
  const params = { fromX: from.x, fromY: from.y, toX: to.x, toY: to.y, durationMs: DRAG_MS };
  if (own(await call(ops, 'drag', params, failure), 'ok') !== true) throw failure;
}

/** The titles that were pressed. */
export async function chooseDesktopMenu(ops: DesktopDc16Operations, path: unknown, pid?: number): Promise<string[]> {
  const code = 'desktop_menu_unavailable';
  if (!ops.supports('menu-path')) throw fail(code, 'This desktop cannot choose menu items yet.');
  const clean = (items: unknown) =>
    Array.isArray(items) ? items.flatMap(item => clip(item, MENU_ITEM_CHARS) ?? []) : [];
  const titles = clean(path);
  const isWhole = Array.isArray(path) && titles.length === path.length;
  if (!isWhole || titles.length === 0 || titles.length > DESKTOP_DC16_LIMITS.menuPathItems) {
    throw invalid('The menu path is invalid.');
  }
  const params = { path: titles, ...(pid !== undefined && { pid }) };
  const answer = await call(ops, 'menu-select', params, fail(code, 'The menu could not be read.'));
  if (own(answer, 'ok') !== true) {
    const codes = { 'item-not-found': 'desktop_menu_item_not_found', 'item-disabled': 'desktop_menu_item_disabled' };
    throw refused(answer, codes, code, 'The menu item was not chosen.');
  }
  const pressed = clean(own(answer, 'path'));
  return pressed.length === titles.length ? pressed : titles;
}

export async function goToFolderInDialog(ops: DesktopDc16Operations, path: unknown) {
  if (!ops.supports('file-dialog')) {
    throw fail('desktop_file_dialog_not_found', 'This desktop cannot drive file dialogs yet.');
  }
  const isFolder = typeof path === 'string' && /^(?:\/|~$|~\/)/.test(path) && !/[\u0000-\u001f\u007f]/.test(path);
  if (!isFolder) throw invalid('The folder path is invalid.');
  const code = 'desktop_file_dialog_goto_failed';
  const answer = await call(ops, 'file-dialog', { path }, fail(code, 'The file dialog did not answer.'));
  if (own(answer, 'ok') !== true) {
    const codes = {
      'no-dialog': 'desktop_file_dialog_not_found',
      'folder-not-found': 'desktop_file_dialog_folder_not_found',
      'app-changed': 'desktop_frontmost_app_changed',
    };
    throw refused(answer, codes, code, 'The file dialog did not go to the folder.');
  }
  return {
    dialog: own(answer, 'dialog') === 'window' ? 'window' : 'sheet',
    method: own(answer, 'method') === 'paste' ? 'paste' : 'ax',
    closed: own(answer, 'closed') === true,
  };
}

/** By the names of Core's device record, each with the features behind it. */
const DEVICE_CAPABILITIES: Readonly<Record<string, readonly string[]>> = {
  window_wait_ops: ['window-ops', 'ax-find'],
  drag_menu_dialog_ops: ['drag', 'menu-path', 'file-dialog', 'paste-text'],
}; // assumed

export const desktopDc16DeviceCapabilities = (supports: (feature: string) => boolean): string[] =>
  Object.keys(DEVICE_CAPABILITIES).filter(name => DEVICE_CAPABILITIES[name]!.every(supports));

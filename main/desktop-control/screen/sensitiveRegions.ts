/**
 * Finds what a picture of the screen must not show: password fields of the app in front, and notifications. Null means
 * that nobody could tell; then nothing is guessed.
 */
import { parsedJson } from '../../../shared/json.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { Rectangle } from '../../shared/pictures/bitmap.ts';
import {
  desktopScreenshotInputGeneration,
  type SensitiveRegions,
} from '../../shared/pictures/desktopScreenshotMask.ts';
import type { ToolOptions, ToolResult } from '../../shared/platform/toolRunner.ts';
import { recordOf } from '../companion/answers.ts';
import { SECURE_ROLE } from './desktopAxTree.ts';

export type RegionReader = () => Promise<SensitiveRegions>;

/** As wide as the companion walks: a field that the walk does not reach would stay visible. */
export const NATIVE_MASK_TREE_OPTIONS = Object.freeze({ maxElements: 5000, maxDepth: 64, timeBudgetMs: 1500 });
/** The system gives the name in its own language. */
export const NOTIFICATION_OWNERS: ReadonlySet<string> = new Set([
  ...['notification center', 'notification centre', 'notificationcenter', 'usernotificationcenter', '通知中心'],
  ...['通知センター', '알림 센터', 'centre de notifications', 'mitteilungszentrale', 'centro de notificaciones'],
  ...['centro notifiche', 'central de notificações', 'berichtencentrum', 'notiscenter', 'центр уведомлений'],
]);
const SCRIPT_TIMEOUT_MS = 2000;
const SCRIPT_OUTPUT_BYTES = 256 * 1024;
const CACHE_MS = 1000;
/** Of what the companion tells, which it does soon: a notification takes longer than this to slide in. */
export const COMPANION_CACHE_MS = 200;
const SCRIPT_LANGUAGE = 'JavaScript';

export const REGIONS_SCRIPT = `(() => {
  const events = Application('System Events');
  const place = element => [...element.position(), ...element.size()];
  const secure = [];
  const look = element => {
    let parts = [];
    try { parts = element.uiElements(); } catch {}
    for (const part of parts) {
      let role = '', subrole = '';
      try { role = part.role(); } catch {}
      try { subrole = part.subrole(); } catch {}
      if (role === '${SECURE_ROLE}' || subrole === '${SECURE_ROLE}') secure.push(place(part));
      else look(part);
    }
  };
  for (const process of events.processes.whose({ frontmost: true })()) for (const window of process.windows()) look(window);
  const banners = [];
  for (const process of events.processes.whose({ bundleIdentifier: 'com.apple.notificationcenterui' })()) {
    for (const window of process.windows()) banners.push(place(window));
  }
  return JSON.stringify({ secure, banners });
})()`;

const isShown = ({ width, height }: Rectangle) => width > 0 && height > 0;

export function parseScreenshotRegions(text: string): Rectangle[] | null {
  const { secure, banners } = recordOf(parsedJson(text.trim()));
  if (!Array.isArray(secure) || !Array.isArray(banners)) return null;
  return [...secure, ...banners]
    .filter((one): one is number[] => Array.isArray(one) && one.length === 4 && one.every(Number.isFinite))
    .map(([x, y, width, height]) => ({ x: x!, y: y!, width: width!, height: height! }))
    .filter(isShown);
}

function companionRectangle(value: unknown): Rectangle[] {
  const { x, y, w, h, width, height } = recordOf(value);
  const sides = [x, y, w ?? width, h ?? height];
  if (!sides.every(Number.isFinite)) return [];
  const [left, top, wide, high] = sides as [number, number, number, number];
  return [{ x: left, y: top, width: wide, height: high }].filter(isShown);
}

export function nativeSecureFieldRects(answer: unknown): Rectangle[] | null {
  const { status, reason, elements } = recordOf(answer);
  if (status === 'unavailable' && reason === 'no_window') return [];
  if (status !== 'ok' || !Array.isArray(elements)) return null;
  return elements
    .filter(isRecord)
    .filter(({ role, subrole, redacted }) => role === SECURE_ROLE || subrole === SECURE_ROLE || redacted === true)
    .flatMap(({ frame }) => companionRectangle(frame));
}

export function notificationBannerRects(windows: unknown): Rectangle[] | null {
  if (!Array.isArray(windows)) return null;
  return windows.flatMap(window => {
    const { ownerName, bounds } = recordOf(window);
    const owner = typeof ownerName === 'string' ? ownerName.trim().toLowerCase() : '';
    return NOTIFICATION_OWNERS.has(owner) ? companionRectangle(bounds) : [];
  });
}

/** Pictures of one moment share a read. One that began before an input may miss the field that the input brought up. */
export function cachedSensitiveRegionReader(
  read: RegionReader,
  { cacheMs = CACHE_MS, now = () => performance.now() }: { cacheMs?: number; now?: () => number } = {},
): RegionReader {
  let latest: { generation: number; answer: ReturnType<RegionReader>; takenAt: number | null } | null = null;
  return () => {
    const generation = desktopScreenshotInputGeneration();
    const isFresh = latest?.takenAt === null || now() - (latest?.takenAt ?? 0) <= cacheMs;
    if (latest?.generation === generation && isFresh) return latest.answer;
    const reading = { generation, answer: read().catch(() => null), takenAt: null as number | null };
    latest = reading;
    void reading.answer.then(() => (reading.takenAt = now()));
    return reading.answer;
  };
}

export interface MacRegionReaderOptions {
  platform: string;
  runTool(program: string, args: readonly string[], options: ToolOptions): Promise<ToolResult>;
  now?: () => number;
}

/** Asks the system itself, which takes a process of its own each time. */
export function createMacSensitiveRegionReader({ platform, runTool, now }: MacRegionReaderOptions): RegionReader {
  const read: RegionReader = async () => {
    if (platform !== 'darwin') return null;
    const { code, stdout } = await runTool('/usr/bin/osascript', ['-l', SCRIPT_LANGUAGE, '-e', REGIONS_SCRIPT], {
      timeoutMs: SCRIPT_TIMEOUT_MS,
      maxOutputBytes: SCRIPT_OUTPUT_BYTES,
    });
    return code === 0 ? parseScreenshotRegions(stdout) : null;
  };
  return cachedSensitiveRegionReader(read, { ...(now && { now }) });
}

export interface NativeRegionReaderOptions {
  platform: string;
  /** Whether the running companion can answer both. */
  available(): boolean;
  axTree(options: typeof NATIVE_MASK_TREE_OPTIONS): Promise<unknown>;
  listWindows(): Promise<unknown>;
  fallback: RegionReader;
}

export function createNativeSensitiveRegionReader(options: NativeRegionReaderOptions): RegionReader {
  const { platform, available, axTree, listWindows, fallback } = options;
  const isAvailable = () => {
    try {
      return available();
    } catch {
      return false;
    }
  };
  return async () => {
    if (platform !== 'darwin') return null;
    if (!isAvailable()) return fallback();
    const [tree, windows] = await Promise.all([
      axTree({ ...NATIVE_MASK_TREE_OPTIONS }).catch(() => null),
      listWindows().catch(() => null),
    ]);
    const [secure, banners] = [nativeSecureFieldRects(tree), notificationBannerRects(windows)];
    const found = [...(secure ?? []), ...(banners ?? [])];
    // A cut-off walk did not see the whole window, so there may be more.
    if (secure && banners && recordOf(tree)['truncated'] !== true) return found;
    const others = await fallback();
    if (Array.isArray(others)) return [...found, ...others];
    return found.length > 0 || secure || banners ? { partly: found } : null;
  };
}

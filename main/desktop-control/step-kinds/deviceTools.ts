/** Two small steps that need no confirmation: a notification, and facts about this computer that identify nobody. */
import { type Clock, steadyNow, systemClock } from '../../../shared/clock.ts';
import { own } from '../../../shared/reading/read.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import type { DesktopControlExtension } from './controlExtension.ts';

export const DESKTOP_NOTIFY = 'desktop.notify';
export const DESKTOP_SYSTEM_INFO = 'desktop.system_info';
export const DESKTOP_NOTIFY_LIMITS = { title: 64, body: 240, perWindow: 3, windowMs: 600_000 } as const;

const isMac = (platform: NodeJS.Platform) => platform === 'darwin';
const CONTROL = /[\u0000-\u0008\u000b-\u001f\u007f]/;

/** Null for what can't be shown. `max` counts characters, `min` code units. */
function shownText(value: unknown, min: number, max: number): string | null {
  const text = typeof value === 'string' ? value.trim() : null;
  if (text === null || text.length < min || CONTROL.test(text)) return null;
  return text.length <= max || [...text].length <= max ? text : null;
}

export interface DesktopNotifyOptions {
  supported(): boolean;
  /** True once the system has shown it. */
  show(title: string, body: string): Promise<boolean>;
  clock?: Pick<Clock, 'now'>;
}

export function createDesktopNotifyExtension(options: DesktopNotifyOptions): DesktopControlExtension {
  const { supported, show, clock = systemClock } = options;
  const steady = steadyNow(clock);
  /** When each was shown, the oldest first: a run that goes in circles must not flood the person. */
  const shown: number[] = [];
  const fail = (code: string, message: string) => new DesktopControlError(`desktop_notify_${code}`, message);

  return {
    capability: DESKTOP_NOTIFY,
    available: platform => isMac(platform) && supported(),
    executionTimeoutMs: () => 15_000,
    pressesNothing: true,
    async execute({ action, ...given }, evidence, { checkpoint }) {
      const { title: titleChars, body: bodyChars, perWindow, windowMs } = DESKTOP_NOTIFY_LIMITS;
      const isKnown = Object.keys(given).every(key => key === 'title' || key === 'body');
      const title = isKnown ? shownText(own(given, 'title'), 1, titleChars) : null;
      const body = shownText(own(given, 'body') ?? '', 0, bodyChars);
      if (title === null || body === null) {
        throw fail('invalid', 'A notification needs a title (≤ 64 characters) and an optional body (≤ 240).');
      }
      const now = steady();
      while (shown.length > 0 && now - shown[0]! > windowMs) shown.shift();
      if (shown.length >= perWindow) {
        throw fail(
          'rate_limited',
          'VeskBrell already showed 3 notifications in the last 10 minutes; this one was not shown.',
        );
      }
      if (!supported()) throw fail('unsupported', 'System notifications are not available on this computer.');
      checkpoint();
      if (!(await show(title, body))) {
        throw fail('unsupported', 'The system did not show the notification (notifications may be off for VeskBrell).');
      }
      shown.push(now);
      return { ...evidence, outcomeCode: 'desktop_notify_shown', notify: { shown: true } };
    },
  };
}

export interface DesktopSystemInfoOptions {
  cpus(): readonly { model: string }[];
  /** Null where nobody can tell. */
  disk(): { totalBytes: number; freeBytes: number } | null;
  osVersion(): string;
  arch(): string;
  locale(): string;
  timeZone(): string;
  appVersion(): string;
  totalMemoryBytes(): number;
  displays(): readonly { width: number; height: number; scaleFactor: number }[];
}

const MAX_DISPLAYS = 8;
const clean = (value: unknown, max: number) =>
  String(value ?? '')
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .trim()
    .slice(0, max);
const gib = (bytes: number) => Math.round((bytes / 1024 ** 3) * 10) / 10;
const whole = (points: number) => Math.max(0, Math.round(points));

export function readDesktopSystemInfo(of: DesktopSystemInfoOptions) {
  const [cpus, disk] = [of.cpus(), of.disk()];
  return {
    os: 'macOS',
    osVersion: clean(of.osVersion(), 32),
    arch: clean(of.arch(), 16),
    cpuModel: clean(cpus[0]?.model, 96),
    cpuCores: cpus.length,
    memoryGiB: gib(of.totalMemoryBytes()),
    diskTotalGiB: disk && gib(disk.totalBytes),
    diskFreeGiB: disk && gib(disk.freeBytes),
    displays: of
      .displays()
      .slice(0, MAX_DISPLAYS)
      .map(({ width, height, scaleFactor }) => ({
        width: whole(width),
        height: whole(height),
        scaleFactor: Math.round(scaleFactor * 100) / 100,
      })),
    locale: clean(of.locale(), 35),
    timeZone: clean(of.timeZone(), 64),
    appVersion: clean(of.appVersion(), 32),
  };
}

export const createDesktopSystemInfoExtension = (options: DesktopSystemInfoOptions): DesktopControlExtension => ({
  capability: DESKTOP_SYSTEM_INFO,
  available: isMac,
  executionTimeoutMs: () => 10_000,
  pressesNothing: true,
  async execute({ action, ...given }, evidence) {
    if (Object.keys(given).length > 0) {
      throw new DesktopControlError('desktop_system_info_invalid', 'desktop.system_info takes no arguments.');
    }
    return { ...evidence, outcomeCode: 'desktop_system_info_read', systemInfo: readDesktopSystemInfo(options) };
  },
});

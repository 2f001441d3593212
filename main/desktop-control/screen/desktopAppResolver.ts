/**
 * Which app a name means. The system would pick one by itself, and on a computer that also runs Windows programs maybe
 * the wrong one. So a step settles for one bundle id first, and opens and checks the app by that alone.
 */
import type { DesktopAppCandidate } from '../companion/desktopControlError.ts';
import type { AppQuery } from './installedApps.ts';

export const BUNDLE_ID_PATTERN = /^[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+){2,}$/;
export const MAX_APP_CANDIDATES = 10;
const MOST_BY_NAME = 50;

/** Names by which people call what comes with macOS. */
export const BUILTIN_APP_BUNDLE_IDS: Readonly<Record<string, string>> = Object.freeze({
  计算器: 'com.apple.calculator',
  calculator: 'com.apple.calculator',
  系统设置: 'com.apple.systempreferences',
  系统偏好设置: 'com.apple.systempreferences',
  'system settings': 'com.apple.systempreferences',
  'system preferences': 'com.apple.systempreferences',
  备忘录: 'com.apple.Notes',
  notes: 'com.apple.Notes',
  访达: 'com.apple.finder',
  finder: 'com.apple.finder',
  safari: 'com.apple.Safari',
  safari浏览器: 'com.apple.Safari',
  'safari 浏览器': 'com.apple.Safari',
  终端: 'com.apple.Terminal',
  terminal: 'com.apple.Terminal',
  日历: 'com.apple.iCal',
  calendar: 'com.apple.iCal',
  提醒事项: 'com.apple.reminders',
  reminders: 'com.apple.reminders',
  预览: 'com.apple.Preview',
  preview: 'com.apple.Preview',
  文本编辑: 'com.apple.TextEdit',
  textedit: 'com.apple.TextEdit',
  信息: 'com.apple.MobileSMS',
  messages: 'com.apple.MobileSMS',
  邮件: 'com.apple.mail',
  mail: 'com.apple.mail',
  音乐: 'com.apple.Music',
  music: 'com.apple.Music',
  照片: 'com.apple.Photos',
  photos: 'com.apple.Photos',
});

/** As it was found; of an app that nobody found only the id is sure. */
export type ResolvedApp = { bundleId: string; name: string | null; path: string | null };

export type AppResolution =
  | { ok: true; app: ResolvedApp; candidateCount: number; via: 'explicit' | 'builtin' | 'name' }
  | {
      ok: false;
      code: 'desktop_app_not_found' | 'desktop_app_ambiguous';
      candidates: readonly DesktopAppCandidate[];
    };

type Found = Omit<DesktopAppCandidate, 'path'> & { path: string | null };

const same = (left: string, right: string) => left.toLowerCase() === right.toLowerCase();
const normalName = (name: string) =>
  name
    .trim()
    .replace(/\.app$/i, '')
    .trim()
    .toLowerCase();

/** 0 for apps of the system, 1 for those of everybody, 2 for all others. */
export function appLocationTier(path: string | null): 0 | 1 | 2 {
  if (path === null) return 2;
  if (path.startsWith('/System/Applications/') || path.startsWith('/System/Library/CoreServices/')) return 0;
  return path.startsWith('/Applications/') ? 1 : 2;
}

/** A Windows program that looks like an app. */
export function isWindowsAppShell({ bundleId, path }: Found): boolean {
  return (
    /com\.parallels\.winapp|com\.codeweavers|(?:^|[.-])wine(?:$|[.-])|wineskin|winebottler/i.test(bundleId) ||
    /\/Applications \(Parallels\)\/|\/Windows Applications\//.test(path ?? '')
  );
}

function withoutDoubles(found: readonly (Found | null | undefined)[]): Found[] {
  const seen = new Map<string, Found>();
  for (const one of found) {
    if (!one || !BUNDLE_ID_PATTERN.test(one.bundleId)) continue;
    const key = `${one.bundleId.toLowerCase()}\n${one.path ?? ''}`;
    if (!seen.has(key)) seen.set(key, one);
  }
  return [...seen.values()];
}

/** The first of the best place. */
const bestByLocation = (found: readonly Found[]): Found | undefined =>
  [...found].sort((left, right) => appLocationTier(left.path) - appLocationTier(right.path))[0];

export async function resolveDesktopApp(
  input: { appName?: string | null; bundleId?: string | null },
  discover: (query: AppQuery) => Promise<readonly Found[]>,
): Promise<AppResolution> {
  const appName = (input.appName ?? '').trim();
  const discovered = async (query: AppQuery) => withoutDoubles(await discover(query).catch(() => []));

  const explicit = [(input.bundleId ?? '').trim(), appName].find(text => BUNDLE_ID_PATTERN.test(text));
  if (explicit !== undefined) {
    const found = await discovered({ bundleId: explicit });
    const name = appName !== '' && appName !== explicit ? appName : null;
    const app = bestByLocation(found.filter(({ bundleId }) => same(bundleId, explicit)));
    return {
      ok: true,
      via: 'explicit',
      candidateCount: Math.max(1, found.length),
      app: app ?? { bundleId: explicit, name, path: null },
    };
  }

  const key = normalName(appName);
  if (Object.hasOwn(BUILTIN_APP_BUNDLE_IDS, key)) {
    const builtin = BUILTIN_APP_BUNDLE_IDS[key]!;
    const found = (await discovered({ bundleId: builtin })).filter(({ bundleId }) => same(bundleId, builtin));
    return {
      ok: true,
      via: 'builtin',
      candidateCount: Math.max(1, found.length),
      app: bestByLocation(found) ?? { bundleId: builtin, name: appName, path: null },
    };
  }

  const found = appName === '' ? [] : (await discovered({ name: appName })).slice(0, MOST_BY_NAME);
  const native = found.filter(one => !isWindowsAppShell(one));
  const ambiguous = (candidates: readonly Found[]): AppResolution => ({
    ok: false,
    code: 'desktop_app_ambiguous',
    candidates: candidates.slice(0, MAX_APP_CANDIDATES) as DesktopAppCandidate[],
  });
  const app = bestByLocation(native);
  if (!app) return found.length > 0 ? ambiguous(found) : { ok: false, code: 'desktop_app_not_found', candidates: [] };
  const tier = appLocationTier(app.path);
  const rivals = native.some(one => appLocationTier(one.path) === tier && !same(one.bundleId, app.bundleId));
  return rivals ? ambiguous(native) : { ok: true, via: 'name', candidateCount: found.length, app };
}

import { orNull } from '../../../shared/reading/read.ts';
import { oneOf } from '../../../shared/reading/values.ts';

const THEME_KEY = 'appearanceThemePreference';
const readTheme = orNull(oneOf(['light', 'dark', 'system']));

/** What the window shows before its page is painted. */
export const WINDOW_BACKGROUND = { light: '#ffffff', dark: '#1b1a19' } as const;

interface Store {
  get(key: string): unknown;
  set(key: string, value: unknown): void;
}

/** Stores a known preference and answers it; any other value is null and changes nothing. */
export function recordWindowThemePreference(store: Store, value: unknown): 'light' | 'dark' | 'system' | null {
  const theme = readTheme(value);
  if (theme) store.set(THEME_KEY, theme);
  return theme;
}

/** Null when the window never reported one. */
export const windowThemePreference = (store: Pick<Store, 'get'>) => readTheme(store.get(THEME_KEY));

export function readWindowBackgroundColor(store: Pick<Store, 'get'>, systemDark: boolean): string {
  const theme = windowThemePreference(store) ?? 'dark';
  const isDark = theme === 'system' ? systemDark : theme === 'dark';
  return isDark ? WINDOW_BACKGROUND.dark : WINDOW_BACKGROUND.light;
}

/** Stores the language of the window's pages; anything but `zh` and `en` is false and changes nothing. */
export function recordUiLocale(store: Pick<Store, 'set'>, value: unknown): boolean {
  const isKnown = value === 'zh' || value === 'en';
  if (isKnown) store.set('language', value);
  return isKnown;
}

/** Whether native menus and boxes speak Chinese: as the window reported, else as the system's first language says. */
export function menuPrefersChinese(storedLanguage: unknown, systemLanguages: readonly string[]): boolean {
  if (storedLanguage === 'zh') return true;
  if (storedLanguage === 'en') return false;
  const [first] = systemLanguages;
  return !first || first.toLowerCase().startsWith('zh');
}

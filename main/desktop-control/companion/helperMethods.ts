/** What the companion can do beyond clicks and keys: each method with the feature that it has to announce first. */
export const DESKTOP_DC16_HELPER_METHODS = Object.freeze({
  'windows-list': 'window-ops',
  'window-op': 'window-ops',
  'ax-find': 'ax-find',
  drag: 'drag',
  'menu-select': 'menu-path',
  'file-dialog': 'file-dialog',
  'paste-text': 'paste-text',
} as const);
export type DesktopHelperMethod = keyof typeof DESKTOP_DC16_HELPER_METHODS;

const SLOW: Partial<Record<DesktopHelperMethod, number>> = { 'file-dialog': 8000, drag: 6000, 'paste-text': 4000 };
const isHelperMethod = (method: string): method is DesktopHelperMethod =>
  Object.hasOwn(DESKTOP_DC16_HELPER_METHODS, method);

/** Null for a method that is none of these. */
export const helperMethod = (method: string): { feature: string; timeoutMs: number } | null =>
  isHelperMethod(method) ? { feature: DESKTOP_DC16_HELPER_METHODS[method], timeoutMs: SLOW[method] ?? 3000 } : null;

/** What the line over the desktop says: whose app the assistant uses, and what it does there. */
import { isRecord, own } from '../../../shared/reading/read.ts';
import { onOneLine } from '../../../shared/shownText.ts';

export type OverlayLocale = 'zh' | 'en';

export const DESKTOP_OVERLAY_APP_CHARS = 40;

/** A step that needs nothing of the screen is not shown there: the person goes on with their own work meanwhile. */
const ACTIONS = {
  'desktop.observe_screen': { zh: '查看屏幕', en: 'looking at the screen' },
  'desktop.click': { zh: '点击', en: 'clicking' },
  'desktop.type': { zh: '输入文字', en: 'typing' },
  'desktop.key': { zh: '按键', en: 'pressing keys' },
  'desktop.scroll': { zh: '滚动', en: 'scrolling' },
  'desktop.drag': { zh: '拖动', en: 'dragging' },
  'desktop.open_app': { zh: '打开应用', en: 'opening an app' },
  'desktop.open_url': { zh: '打开网页', en: 'opening a page' },
  'desktop.clipboard_read': { zh: '读取剪贴板', en: 'reading the clipboard' },
  'desktop.clipboard_write': { zh: '写入剪贴板', en: 'writing to the clipboard' },
  'desktop.menu': { zh: '选择菜单', en: 'choosing from a menu' },
  'desktop.window': { zh: '调整窗口', en: 'arranging windows' },
  'desktop.wait': { zh: '等待', en: 'waiting' },
  'desktop.file_dialog': { zh: '选择文件夹', en: 'choosing a folder' },
} as const;

/** Null for a kind of step that is not shown. */
export function desktopOverlayActionWords(locale: OverlayLocale, capability: string): string | null {
  const words = own(ACTIONS, capability);
  return isRecord(words) ? String(words[locale]) : null;
}

/** Others' text made one line; empty for nothing that can be shown. */
export function desktopOverlayLine(text: unknown, maxChars: number): string {
  if (typeof text !== 'string') return '';
  const characters = [...onOneLine(text.replace(/\s+/g, ' ')).replace(/\s+/g, ' ').trim()];
  return characters.length > maxChars ? `${characters.slice(0, maxChars - 1).join('')}…` : characters.join('');
}

export function desktopOverlayBannerText(
  locale: OverlayLocale,
  { app, action }: { app: string | null; action: string | null },
): string {
  const what =
    locale === 'zh' ? `VeskBrell 正在操作 ${app ?? '这台电脑'}` : `VeskBrell is using ${app ?? 'this computer'}`;
  return action === null ? what : `${what} · ${action}`;
}

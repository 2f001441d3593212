/** The system's own menu at the pointer, in which a person starts a recording. */
import type { Log } from '../../shared/log.ts';

type MenuItem = Electron.MenuItemConstructorOptions;

/** A click that was meant for what lay there before the menu. */
export const NATIVE_START_MIN_PICK_MS = 350;
/** The choice may come after the menu has closed. */
export const NATIVE_START_CLOSE_SETTLE_MS = 150;

const voiceShortcutLabel = (platform: NodeJS.Platform) => (platform === 'darwin' ? '⌘⇧.' : 'Ctrl+Shift+.');

export interface StartMenuOptions {
  /** False when there is no window to show it over. */
  popup(template: MenuItem[], onClosed: () => void): boolean;
  platform: NodeJS.Platform;
  prefersChinese(): boolean;
  now?: () => number;
  log: Pick<Log, 'warn'>;
}

export function createNativeStartConfirm(options: StartMenuOptions) {
  const { popup, platform, prefersChinese, now = () => performance.now(), log } = options;
  let isOpen = false;
  return async function confirmStart(): Promise<boolean> {
    if (isOpen) return false;
    isOpen = true;
    try {
      return await new Promise<boolean>(resolve => {
        const say = (zh: string, en: string) => (prefersChinese() ? zh : en);
        let shownAt = now();
        function start() {
          const elapsed = Math.round(now() - shownAt);
          const isCounted = elapsed >= NATIVE_START_MIN_PICK_MS;
          if (!isCounted) {
            log.warn(`Microphone start item picked ${elapsed} ms after the menu appeared; not counted.`);
          }
          resolve(isCounted);
        }
        const template: MenuItem[] = [
          // The menu opens with this under the pointer.
          { label: say('VeskBrell 语音输入', 'VeskBrell voice input'), enabled: false },
          { type: 'separator' },
          {
            label: `${say('开始录音（最长 60 秒）', 'Start recording (up to 60 s)')} ${voiceShortcutLabel(platform)}`,
            click: start,
          },
          { label: say('取消', 'Cancel'), click: () => resolve(false) },
        ];
        const isShown = popup(template, () => setTimeout(resolve, NATIVE_START_CLOSE_SETTLE_MS, false).unref());
        if (!isShown) resolve(false);
        shownAt = now();
      });
    } catch {
      return false;
    } finally {
      isOpen = false;
    }
  };
}

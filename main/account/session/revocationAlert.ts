/** Tells a person who may not be looking that Core has ended their sign-in on this computer. */
import type { AuthSessionInvalidReason } from '../../../core-adapter/account/authSessionFailure.ts';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';

export interface RevocationAlertOptions {
  /** On the application's icon; the empty text takes it away. */
  setBadge(text: string): void;
  notificationsSupported(): boolean;
  /** Whether the system has shown it. */
  showNotification(notification: { title: string; body: string }): Promise<boolean>;
  /** Chinese for `zh`, else English. */
  language(): string;
  log: Pick<Log, 'info' | 'warn'>;
}

export type RevocationAlert = ReturnType<typeof createRevocationAlert>;

export function revocationAlertText(
  reason: AuthSessionInvalidReason,
  language: string,
  byDeviceModel: string | null = null,
): { title: string; body: string } {
  const chinese = language === 'zh';
  if (reason !== 'signed_out_elsewhere') {
    return chinese
      ? { title: 'VeskBrell 登录已失效', body: '这台电脑已停止接收任务。重新登录后，未发出的消息会恢复。' }
      : {
          title: 'VeskBrell sign-in expired',
          body: 'This computer stopped taking tasks. Sign in again — your unsent messages come back.',
        };
  }
  if (chinese) {
    const model = byDeviceModel ? `（${byDeviceModel}）` : '';
    return {
      title: 'VeskBrell 已在其他设备登录',
      body: `这台电脑的登录已结束${model}，已停止接收任务。重新登录后，未发出的消息会恢复。`,
    };
  }
  const model = byDeviceModel ? ` (${byDeviceModel})` : '';
  return {
    title: 'VeskBrell signed in on another device',
    body: `This computer was signed out${model} and stopped taking tasks. Sign in again — your unsent messages come back.`,
  };
}

export function createRevocationAlert(options: RevocationAlertOptions) {
  const { setBadge, notificationsSupported, showNotification, language, log } = options;
  let badged = false;

  async function notify(reason: AuthSessionInvalidReason, words: { title: string; body: string }) {
    try {
      const isShown = await showNotification(words);
      log.info(`Sign-in ended (${reason}): system notification ${isShown ? 'shown' : 'not shown'}.`);
    } catch (error) {
      log.warn(`Sign-in ended notification failed: ${messageOf(error)}`);
    }
  }

  return {
    alert(reason: AuthSessionInvalidReason, byDeviceModel: string | null = null): void {
      try {
        badged = true;
        setBadge('!');
      } catch (error) {
        log.warn(`Dock badge could not be set: ${messageOf(error)}`);
      }
      if (notificationsSupported()) void notify(reason, revocationAlertText(reason, language(), byDeviceModel));
    },
    clear(): void {
      if (!badged) return;
      badged = false;
      try {
        setBadge('');
      } catch {
        // It was only a mark.
      }
    },
    badged: () => badged,
  };
}

import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';

/** A notification of the system. */
export interface SystemNotification {
  on(event: 'show' | 'click' | 'failed', heard: () => void): unknown;
  show(): void;
  close(): void;
}

export interface NotificationWords {
  title: string;
  body: string;
}

export interface NotificationsOptions {
  supported(): boolean;
  create(words: NotificationWords): SystemNotification;
  /** Brings the main window before the person. */
  focusWindow(): void;
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

export interface Notifications {
  supported(): boolean;
  /**
   * True once the system has shown it; false when it does not, as when the person switched notifications off. Never
   * rejects. A click brings the window up, and `onClick` follows.
   */
  show(words: NotificationWords, onClick?: () => void): Promise<boolean>;
  /** Takes all of them off the screen: systems keep them in a list, and the next person need not read them. */
  closeAll(): void;
}

/** A system that shows none says nothing either. */
export const NOTIFICATION_SHOWN_WITHIN_MS = 5000;
const MAX_HELD = 64;

export function createNotifications(options: NotificationsOptions): Notifications {
  const { supported, create, focusWindow, log, clock = systemClock } = options;
  // Held, or a click on one would find nobody. The oldest go: `close` doesn’t say that one was put away, since Windows also
  // sends it when it moves from the screen into the list.
  const held = new Set<SystemNotification>();

  const present = (words: NotificationWords, onClick?: () => void) =>
    new Promise<boolean>(resolve => {
      const notification = create(words);
      held.add(notification);
      const forget = () => void held.delete(notification);
      if (held.size > MAX_HELD) held.delete(held.values().next().value!);

      const settle = (isShown: boolean) => {
        stopTimer();
        resolve(isShown);
      };
      const stopTimer = clock.after(NOTIFICATION_SHOWN_WITHIN_MS, () => settle(false));
      notification.on('show', () => settle(true));
      notification.on('failed', () => {
        forget();
        settle(false);
      });
      notification.on('click', () => {
        forget();
        focusWindow();
        onClick?.();
      });
      notification.show();
    });

  return {
    supported,
    closeAll() {
      const shown = [...held];
      held.clear();
      for (const notification of shown) {
        try {
          notification.close();
        } catch (error) {
          log.warn(`A notification was not closed: ${messageOf(error)}`);
        }
      }
    },
    async show(words, onClick) {
      try {
        return supported() && (await present(words, onClick));
      } catch (error) {
        log.warn(`A notification was not shown: ${messageOf(error)}`);
        return false;
      }
    },
  };
}

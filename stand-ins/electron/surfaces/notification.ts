import { EventEmitter } from 'node:events';
import { record } from './calls.ts';
import { host } from './host.ts';
import { notificationPage } from './pages/notificationPage.ts';
import { settings } from './settings.ts';

const PERSON_READS_MS = 10_000;

/** The notifications on the screen, oldest first. */
export const shownNotifications = new Set<Notification>();
const closers = new WeakMap<Notification, AbortController>();

export class Notification extends EventEmitter {
  title: string;
  body: string;
  silent: boolean;

  static isSupported() {
    return settings.notificationsSupported;
  }

  constructor(options: Electron.NotificationConstructorOptions = {}) {
    super();
    this.title = options.title ?? '';
    this.body = options.body ?? '';
    this.silent = options.silent ?? false;
  }

  show() {
    const { title, body, silent } = this;
    record('notification.show', { title, body, silent });
    if (!settings.notificationsSupported || !settings.notificationsShown) return;
    this.close();
    const closed = new AbortController();
    closers.set(this, closed);
    setImmediate(() => {
      if (closed.signal.aborted) return;
      shownNotifications.add(this);
      this.emit('show', {});
      if (host.person) letPersonRead(this, closed);
    });
  }

  close() {
    closers.get(this)?.abort();
    if (shownNotifications.delete(this)) this.emit('close', {});
  }
}

function letPersonRead(notification: Notification, closed: AbortController) {
  const timer = setTimeout(() => notification.close(), PERSON_READS_MS);
  host.person
    ?.ask(notificationPage(notification), closed.signal)
    .then(clicked => (clicked ? clickNotification(notification) : notification.close()))
    .catch(() => notification.close())
    .finally(() => clearTimeout(timer));
}

export function clickNotification(notification: Notification) {
  if (!shownNotifications.delete(notification)) return;
  closers.get(notification)?.abort();
  notification.emit('click', {});
}

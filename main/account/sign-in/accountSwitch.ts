/** A returned token never replaces another account unless the person says so. */
import type { UserRecord } from '../../../core-adapter/account/userRecord.ts';
import type { Log } from '../../../shared/log.ts';
import { displayText } from '../../../shared/reading/values.ts';
import { isChinese } from './desktopDeviceCodeLogin.ts';

type Account = Readonly<Partial<UserRecord>> | null;

const named = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** By id, or by e-mail where one of them has none. Who cannot be identified is never the same. */
export function sameAccount(a: Account, b: Account): boolean {
  if (!a || !b) return false;
  const [first, second] = [named(a.id), named(b.id)];
  if (first && second) return first === second;
  const email = named(a.email).toLowerCase();
  return email !== '' && email === named(b.email).toLowerCase();
}

/** Whoever owns the other account chose its name, and it must not read as lines of the box. */
const inBox = (value: unknown) => displayText(200)(value) ?? '';

export function describeAccount(user: Account, locale: string): string {
  const email = inBox(user?.email);
  const name = inBox(typeof user?.name === 'string' ? user.name : user?.username);
  if (name && email && name !== email) return `${name} <${email}>`;
  return email || name || (isChinese(locale) ? '（无法确认的账号）' : '(account could not be identified)');
}

/** Only the second button switches; closing the box is the first. */
export function accountSwitchDialogOptions(current: Account, next: Account, locale: string) {
  const zh = isChinese(locale);
  const [from, to] = [describeAccount(current, locale), describeAccount(next, locale)];
  return {
    type: 'warning' as const,
    title: zh ? '切换 VeskBrell 账号？' : 'Switch VeskBrell account?',
    message: zh ? '登录回调将切换到另一个账号' : 'This sign-in would switch to another account',
    detail: zh
      ? `当前账号：${from}\n将切换到：${to}\n\n切换后，本设备会注册到新账号，之后的对话、附件和本机文件访问都属于新账号。如果这不是你刚刚在浏览器里主动登录的账号，请点"取消"。`
      : `Current account: ${from}\nSwitch to: ${to}\n\nThis device would be registered to the new account; later chats, attachments and local file access belong to it. If you did not just sign in to this account in your browser, choose Cancel.`,
    buttons: zh ? ['取消', '切换账号'] : ['Cancel', 'Switch account'],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  };
}

export interface AdoptionPorts {
  current(): { signedIn: boolean; user: UserRecord | null };
  /** The user to whom a token belongs. */
  fetchProfile(token: string): Promise<UserRecord | null>;
  confirmSwitch(current: UserRecord | null, next: UserRecord | null): Promise<boolean>;
  adopt(token: string, user: UserRecord | null, how: { switching: boolean }): Promise<unknown>;
  log?: Pick<Log, 'info'>;
}

export type AdoptionOutcome = 'adopted' | 'switch_cancelled' | 'switched';

export async function adoptAuthCallbackToken(
  token: string,
  callbackUser: UserRecord | null,
  { current, fetchProfile, confirmSwitch, adopt, log }: AdoptionPorts,
): Promise<AdoptionOutcome> {
  if (!current().signedIn) {
    await adopt(token, callbackUser, { switching: false });
    return 'adopted';
  }
  const next = (await fetchProfile(token).catch(() => null)) ?? callbackUser;
  // Who is signed in may have changed while Core was asked.
  const { signedIn, user } = current();
  if (!signedIn || sameAccount(user, next)) {
    await adopt(token, next, { switching: false });
    return 'adopted';
  }
  if (!(await confirmSwitch(user, next))) {
    log?.info(
      'Sign-in callback for another account: the user cancelled the switch (nothing stored, no device registered).',
    );
    return 'switch_cancelled';
  }
  await adopt(token, next, { switching: true });
  return 'switched';
}

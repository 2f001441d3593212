/** The question before all that this computer keeps is deleted. */
import {
  confirmNatively,
  type NativeConfirmOutcome,
  type PersonAsked,
  warningBox,
} from '../shared/native/personAsked.ts';

export type DestructiveAction = 'clear_all_data' | 'uninstall';

const WORDS = {
  clear_all_data: {
    zh: {
      title: 'VeskBrell 清除本机数据',
      message: '清除这台电脑上的全部 VeskBrell 数据？',
      detail:
        '会删除设置、本机会话记录和登录状态，并停止正在进行的任务。云端（VeskBrell）里的会话与项目不受影响。此操作不能撤销。',
      buttons: ['取消', '清除数据'],
    },
    en: {
      title: 'VeskBrell: clear local data',
      message: 'Clear all VeskBrell data on this computer?',
      detail:
        'This deletes the settings, the local chat records and the sign-in, and stops running tasks. Conversations and projects in the cloud (VeskBrell) are not affected. This cannot be undone.',
      buttons: ['Cancel', 'Clear data'],
    },
  },
  uninstall: {
    zh: {
      title: 'VeskBrell 卸载',
      message: '清除本机数据并退出 VeskBrell？',
      detail: '会删除设置、本机会话记录和登录状态，然后退出。应用本身需要你在系统里删除。此操作不能撤销。',
      buttons: ['取消', '清除数据并退出'],
    },
    en: {
      title: 'VeskBrell: uninstall',
      message: 'Clear local data and quit VeskBrell?',
      detail:
        'This deletes the settings, the local chat records and the sign-in, then quits. Delete the app itself in your operating system. This cannot be undone.',
      buttons: ['Cancel', 'Clear data and quit'],
    },
  },
};

export const destructiveActionDialogOptions = (action: DestructiveAction, locale: string) =>
  warningBox(WORDS[action][/^zh/i.test(locale) ? 'zh' : 'en']);

export const createDestructiveActionConfirmer =
  (person: PersonAsked, locale: () => string) =>
  (action: DestructiveAction): Promise<NativeConfirmOutcome> =>
    confirmNatively(person, `Refused ${action}`, destructiveActionDialogOptions(action, locale()));

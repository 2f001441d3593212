import type { Bilingual } from '../../../shared/bilingual.ts';
import type { Language } from '../../state/settings.ts';

const ANOTHER_APP: Bilingual = { zh: '前面是另一个应用。', en: 'Another app was in front.' };
const YOUR_HAND: Bilingual = { zh: '你接管了电脑。', en: 'You took over.' };
const NO_COMPANION: Bilingual = {
  zh: '目前无法操作这台电脑。重新启动 VeskBrell 后再试。',
  en: 'This computer can’t be used at the moment. Start VeskBrell anew, and try again.',
};

const PROBLEMS: Readonly<Record<string, Bilingual>> = {
  desktop_control_not_granted: {
    zh: '你还没有允许使用这台电脑。',
    en: 'You haven’t allowed the use of this computer.',
  },
  desktop_permission_accessibility_required: {
    zh: '系统不允许点击和输入。请在“设置 → 权限”中允许“辅助功能”。',
    en: 'The system doesn’t let it click and type. Allow Accessibility in the settings, under Permissions.',
  },
  desktop_permission_screen_recording_required: {
    zh: '系统不允许查看屏幕。请在“设置 → 权限”中允许“屏幕录制”。',
    en: 'The system doesn’t let it see the screen. Allow Screen recording in the settings, under Permissions.',
  },
  desktop_confirmation_open: {
    zh: '当时有一个只能由你回答的问题。',
    en: 'A question was open that only you may answer.',
  },
  desktop_app_not_found: { zh: '这台电脑上没有这个应用。', en: 'There is no such app on this computer.' },
  desktop_app_ambiguous: { zh: '有几个同名的应用。', en: 'Several apps have this name.' },
  desktop_input_unconfirmed: {
    zh: '不确定是否已经完成。重复之前请先看看屏幕。',
    en: 'It isn’t certain whether this was done. Look at the screen before it is repeated.',
  },
  desktop_step_timed_out: { zh: '用时过长，已停止。', en: 'It took too long, and was stopped.' },
  ...{ interrupted_by_user: YOUR_HAND, desktop_user_takeover: YOUR_HAND },
  ...{ desktop_executor_unavailable: NO_COMPANION, desktop_frontmost_app_unsupported: NO_COMPANION },
  ...{ desktop_target_app_not_frontmost: ANOTHER_APP, desktop_frontmost_app_changed: ANOTHER_APP },
  desktop_observe_target_not_frontmost: ANOTHER_APP,
};
const MISSED: Bilingual = { zh: '已执行，但没有点中或没有效果。', en: 'It was done, but missed what it was for.' };

/** Why a step on the desktop failed; the code itself where there are no words for it. */
export function desktopProblemOf(code: string | null | undefined, language: Language): string | null {
  if (!code) return null;
  if (code.startsWith('desktop_hit_missed_')) return MISSED[language];
  return Object.hasOwn(PROBLEMS, code) ? PROBLEMS[code]![language] : code;
}

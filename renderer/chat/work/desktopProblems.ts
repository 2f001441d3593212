import type { Bilingual } from '../../../shared/bilingual.ts';
import type { Language } from '../../state/settings.ts';

const ANOTHER_APP: Bilingual = { zh: '前面是另一个应用。', en: 'Another app was in front.' };
const YOUR_HAND: Bilingual = { zh: '你接管了电脑。', en: 'You took over.' };
const NO_COMPANION: Bilingual = {
  zh: '目前无法操作这台电脑。重新启动 VeskBrell 后再试。',
  en: 'This computer can’t be used at the moment. Restart VeskBrell, then try again.',
};
const ELEMENT: Bilingual = { zh: '这个按钮或输入框无法使用。', en: 'This button or field could not be used.' };
const NOT_TAKEN: Bilingual = { zh: '系统没有接受这一步。', en: 'The system didn’t take it.' };
const NO_COMMANDS: Bilingual = {
  zh: '目前无法在这台电脑上运行命令，什么都没有运行。',
  en: 'Commands can’t run on this computer at the moment. Nothing was run.',
};
const UNCERTAIN: Bilingual = {
  zh: '不确定是否已经完成。重复之前请先看看屏幕。',
  en: 'It isn’t certain whether this was done. Look at the screen before it is repeated.',
};
const NO_SCRIPTS: Bilingual = {
  zh: '目前无法在这台电脑上运行脚本，什么都没有运行。',
  en: 'Scripts can’t run on this computer at the moment. Nothing was run.',
};
const BAD_SCRIPT: Bilingual = { zh: '不会运行这样的脚本。', en: 'Such a script is never run.' };
const START_ANEW: Bilingual = {
  zh: '请重新启动 VeskBrell 后再试。什么都没有运行。',
  en: 'Restart VeskBrell, then try again. Nothing was run.',
};
const NOT_YET: Bilingual = { zh: '这台电脑还不支持这一步。', en: 'This computer can’t do this yet.' };
const BAD_STEP: Bilingual = { zh: '这一步的内容有误，没有执行。', en: 'The step made no sense, and wasn’t done.' };
const BAD_ADDRESS: Bilingual = { zh: '不会打开这样的地址。', en: 'Such an address is never opened.' };
const NOT_SEEN: Bilingual = { zh: '没能看到屏幕。', en: 'The screen could not be seen.' };
const NO_LAYOUT: Bilingual = { zh: '无法切换键盘布局。', en: 'The keyboard layout could not be changed.' };
const each = (words: Bilingual, ...codes: string[]) => Object.fromEntries(codes.map(code => [code, words]));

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
  desktop_menu_item_not_found: { zh: '没有这个菜单项。', en: 'There is no such menu item.' },
  desktop_menu_item_disabled: { zh: '这个菜单项目前不可用。', en: 'This menu item can’t be chosen at the moment.' },
  desktop_window_not_found: { zh: '这个窗口已经不在了。', en: 'This window is no longer there.' },
  desktop_file_dialog_not_found: { zh: '没有打开的文件对话框。', en: 'No file dialog was open.' },
  desktop_file_dialog_folder_not_found: { zh: '没有这个文件夹。', en: 'There is no such folder.' },
  desktop_display_not_found: { zh: '这台显示器没有连接。', en: 'This display isn’t connected.' },
  desktop_element_secure_field: { zh: '不会填写密码框。', en: 'It doesn’t fill in passwords.' },
  desktop_command_forbidden: { zh: '不会运行这样的命令。', en: 'Such a command is never run.' },
  desktop_command_folder_not_bound: {
    zh: '这个项目在这台电脑上没有文件夹。',
    en: 'The project has no folder on this computer.',
  },
  desktop_step_closed: { zh: 'VeskBrell 当时被关闭了。', en: 'VeskBrell was closed meanwhile.' },
  desktop_command_runner_refused: {
    zh: '这台电脑没有允许这条命令。',
    en: 'This computer didn’t allow the command.',
  },
  desktop_app_script_disabled: {
    zh: '这台电脑上没有开启应用脚本。',
    en: 'Scripts for apps are turned off on this computer.',
  },
  desktop_app_script_program_missing: { zh: '这台电脑上没有这个应用。', en: 'There is no such app on this computer.' },
  desktop_app_script_automation_not_allowed: {
    zh: '系统不允许控制这个应用。请在系统设置的“隐私与安全性 → 自动化”中允许。',
    en: 'The system doesn’t let it control this app. Allow it in the system’s settings, under Automation.',
  },
  desktop_notify_rate_limited: {
    zh: '十分钟内已经显示了三条通知，这条没有显示。',
    en: 'Three notifications were shown within ten minutes. This one wasn’t.',
  },
  desktop_notify_unsupported: {
    zh: '系统不显示 VeskBrell 的通知。',
    en: 'The system doesn’t show notifications of VeskBrell.',
  },
  desktop_clipboard_too_large: { zh: '剪贴板的内容太多。', en: 'The clipboard holds too much.' },
  desktop_step_timed_out: { zh: '用时过长，已停止。', en: 'It took too long, and was stopped.' },
  ...each(YOUR_HAND, 'interrupted_by_user', 'desktop_user_takeover'),
  ...each(NO_COMPANION, 'desktop_executor_unavailable', 'desktop_frontmost_app_unsupported'),
  ...each(
    ANOTHER_APP,
    ...['desktop_target_app_not_frontmost', 'desktop_frontmost_app_changed', 'desktop_observe_target_not_frontmost'],
  ),
  ...each(UNCERTAIN, 'desktop_input_unconfirmed', 'desktop_element_ax_failed'),
  ...each(UNCERTAIN, 'desktop_command_outcome_unknown', 'desktop_app_script_outcome_unknown'),
  ...each(NO_SCRIPTS, 'desktop_app_script_runner_unavailable', 'desktop_app_script_sandbox_unavailable'),
  ...each(START_ANEW, 'desktop_app_script_runner_outdated', 'desktop_command_home_scope_unsupported'),
  ...each(
    BAD_SCRIPT,
    ...['desktop_app_script_other_app_not_allowed', 'desktop_app_script_shell_not_allowed'],
    ...['desktop_app_script_objc_bridge_not_allowed', 'desktop_app_script_refused'],
  ),
  ...each(
    NOT_YET,
    ...['desktop_window_ops_unavailable', 'desktop_wait_unavailable', 'desktop_drag_unavailable'],
    ...['desktop_step_unsupported', 'desktop_open_app_unsupported', 'desktop_key_unsupported'],
    ...['desktop_zoom_unavailable', 'desktop_task_capability_unavailable'],
  ),
  ...each(
    BAD_STEP,
    ...['desktop_control_params_invalid', 'desktop_notify_invalid', 'desktop_system_info_invalid'],
    ...['desktop_target_out_of_bounds', 'desktop_url_invalid'],
  ),
  ...each(BAD_ADDRESS, 'desktop_url_credentials', 'desktop_url_local_file', 'desktop_url_scheme_unsupported'),
  ...each(NOT_SEEN, 'desktop_screenshot_failed', 'desktop_screenshot_too_large', 'desktop_zoom_failed'),
  ...each(
    NO_LAYOUT,
    ...['desktop_input_source_switch_failed', 'desktop_input_source_unavailable', 'desktop_input_source_unsupported'],
  ),
  ...each(
    ELEMENT,
    ...['desktop_element_stale', 'desktop_element_no_press', 'desktop_element_not_settable'],
    ...['desktop_element_value_not_applied', 'desktop_target_element_unsupported'],
  ),
  ...each(
    NOT_TAKEN,
    ...['desktop_input_not_delivered', 'desktop_drag_failed', 'desktop_menu_unavailable', 'desktop_window_op_failed'],
    ...['desktop_file_dialog_goto_failed', 'desktop_open_app_failed', 'desktop_step_failed'],
  ),
  ...each(
    NO_COMMANDS,
    ...['desktop_command_runner_unavailable', 'desktop_command_sandbox_unavailable'],
    ...['desktop_command_unisolated_disabled', 'desktop_command_spawn_failed'],
  ),
};
const MISSED: Bilingual = { zh: '已执行，但没有点中或没有效果。', en: 'It was done, but missed what it was for.' };

/** Why a step on the desktop failed; the code itself where there are no words for it. */
export function desktopProblemOf(code: string | null | undefined, language: Language): string | null {
  if (!code) return null;
  if (code.startsWith('desktop_hit_missed_')) return MISSED[language];
  return Object.hasOwn(PROBLEMS, code) ? PROBLEMS[code]![language] : code;
}

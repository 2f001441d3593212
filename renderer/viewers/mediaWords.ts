import type { Text } from '../words/useWords.ts';
import { fileProblems } from './fileProblems.ts';

export const mediaWords = {
  enter: { zh: '用键盘操作播放器（Esc 返回）', en: 'Control the player by keyboard (Esc to leave)' },
  hidden: { zh: '播放器暂时隐藏，播放继续。', en: 'The player is hidden for a moment. It plays on.' },
  closed: { zh: '播放器已关闭。', en: 'The player is closed.' },
  open: { zh: '再次打开', en: 'Open it again' },
  failed: { zh: '无法播放。', en: 'This can’t be played.' },
  previous: { zh: '上一段', en: 'Previous one' },
  next: { zh: '下一段', en: 'Next one' },
} as const;

const both = (zh: string, en: string): Text => ({ zh, en });
const UNSAFE = both('这台电脑无法安全地播放。', 'This computer can’t play it safely.');
const OTHER = both(
  '这种格式不能在这里播放，请用其他应用播放。',
  'This kind can’t be played here. Play it in another app.',
);

/** By code. For any other it just can't be played. */
export const mediaProblems: Readonly<Partial<Record<string, Text>>> = {
  ...fileProblems,
  media_empty: both('文件是空的。', 'The file is empty.'),
  media_too_large: both('文件太大，请用其他应用播放。', 'It is too large to be played here. Play it in another app.'),
  media_too_long: both('时间太长，请用其他应用播放。', 'It is too long to be played here. Play it in another app.'),
  media_type_unsupported: OTHER,
  media_play_unsupported: OTHER,
  media_type_mismatch: both('内容与文件类型不符，因此不会播放。', 'It isn’t what its name says, so it isn’t played.'),
  media_header_invalid: both('文件已损坏。', 'The file is damaged.'),
  media_response_invalid: both('传输的内容有误，请再试一次。', 'It arrived damaged. Try again.'),
  media_strict_preview_required: both('预览正在准备中。', 'Its preview is being prepared.'),
  media_view_sandbox_disabled: UNSAFE,
  media_view_sandbox_unverified: UNSAFE,
  media_view_process_unsandboxed: UNSAFE,
  media_view_account_changed: both('已换了账号，播放已停止。', 'Another account is signed in now, so it stopped.'),
  media_view_crashed: both('播放器意外停止。', 'The player stopped unexpectedly.'),
};

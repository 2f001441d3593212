import type { Text } from '../words/useWords.ts';

const both = (zh: string, en: string): Text => ({ zh, en });

export const IN_FOLDER_ONLY = {
  zh: '它只在电脑的文件夹里，项目里没有它的内容。',
  en: 'This file is only in the folder on your computer. The project doesn’t hold its content.',
};
const GONE = both('文件已不在原处。', 'The file isn’t there any more.');
const UNREACHABLE = both('连不上 VeskBrell，请稍后再试。', 'VeskBrell can’t be reached. Try again in a moment.');
const NO_FOLDER = both('在这台电脑上找不到它的文件夹。', 'Its folder can’t be found on this computer.');

/** What can be wrong with any file that is to be looked at or listened to, by code. */
export const fileProblems: Readonly<Partial<Record<string, Text>>> = {
  image_file_not_found: GONE,
  media_file_not_found: GONE,
  file_not_found: GONE,
  core_http_404: GONE,
  http_404: GONE,
  binding_not_found: NO_FOLDER,
  binding_root_unavailable: NO_FOLDER,
  file_in_folder: IN_FOLDER_ONLY,
  not_signed_in: both('请先登录。', 'Sign in first.'),
  core_unreachable: UNREACHABLE,
  assistant_attachment_failed: UNREACHABLE,
  assistant_attachment_late: UNREACHABLE,
};

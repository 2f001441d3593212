import type { IsolatedImageCode } from '../../window-contract/viewers/isolatedImage.ts';
import type { Text } from '../words/useWords.ts';
import { fileProblems } from './fileProblems.ts';

export const pictureWords = {
  scale: { zh: '显示大小', en: 'Size' },
  fit: { zh: '适合窗口', en: 'Fit' },
  actual: { zh: '实际大小', en: 'Actual size' },
  zoomIn: { zh: '放大', en: 'Zoom in' },
  zoomOut: { zh: '缩小', en: 'Zoom out' },
  broken: { zh: '这张图片已损坏，无法显示。', en: 'This picture is damaged and can’t be shown.' },
  enter: { zh: '用键盘移动图片（Esc 返回）', en: 'Move the picture by keyboard (Esc to leave)' },
  hidden: { zh: '图片暂时隐藏。', en: 'The picture is hidden for a moment.' },
  closed: { zh: '图片已关闭。', en: 'The picture is closed.' },
  open: { zh: '再次打开', en: 'Open it again' },
  failed: { zh: '无法显示这张图片。', en: 'This picture can’t be shown.' },
  otherKind: {
    zh: (kind: string) => `它其实是 ${kind} 图片。`,
    en: (kind: string) => `It is really a ${kind} picture.`,
  },
  previous: { zh: '上一张', en: 'Previous picture' },
  next: { zh: '下一张', en: 'Next picture' },
} as const;

const both = (zh: string, en: string): Text => ({ zh, en });
const UNSAFE = both('这台电脑无法安全地显示图片。', 'This computer can’t show pictures safely.');
const OTHER = both('这不是图片，或不是这里能显示的格式。', 'This isn’t a picture, or its format can’t be shown here.');
const PAGE = both('这不是图片，而是网页或绘图代码。', 'This isn’t a picture but a page or a drawing in code.');
const DAMAGED: Text = pictureWords.broken;

/** For any other code the picture just can't be shown. */
export const pictureProblems: Readonly<Partial<Record<IsolatedImageCode | (string & {}), Text>>> = {
  ...fileProblems,
  image_empty: both('文件是空的。', 'The file is empty.'),
  image_too_large: both('图片超过 32 MB，请用其他应用查看。', 'It is larger than 32 MB. Open it in another app.'),
  image_dimensions_too_large: both(
    '图片尺寸太大，请用其他应用查看。',
    'It has too many pixels to be shown here. Open it in another app.',
  ),
  image_svg_refused: PAGE,
  image_html_refused: PAGE,
  image_type_unsupported: OTHER,
  image_type_mismatch: OTHER,
  artifact_media_unsupported: OTHER,
  artifact_media_digest_mismatch: both('传输的内容有误，请再试一次。', 'It arrived damaged. Try again.'),
  image_header_invalid: DAMAGED,
  image_view_sandbox_disabled: UNSAFE,
  image_view_sandbox_unverified: UNSAFE,
  image_view_process_unsandboxed: UNSAFE,
  image_view_crashed: both('图片使查看器停止运行。', 'The viewer stopped at this picture.'),
};

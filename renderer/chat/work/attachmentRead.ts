/** How far an attachment was read, in words: an answer that rests on half of it must not look as if it knew it all. */
import type { AssistantAttachmentReadState } from '../../../core-adapter/conversation-facts/context/attachmentReadState.ts';
import type { Speech } from '../state/lines.ts';

type Reason = NonNullable<AssistantAttachmentReadState['reason']>;

const REASONS: Readonly<Record<Reason, { zh: string; en: string }>> = {
  needs_ocr: { zh: '内容是图片，需要文字识别', en: 'It consists of pictures, whose text has to be recognized first' },
  converter_required: { zh: '需要安装文档转换器', en: 'It takes a document converter' },
  unsupported_format: { zh: '不支持这种格式', en: 'Its format can’t be read' },
  too_large: { zh: '文件太大', en: 'It is too large' },
  encrypted: { zh: '有密码保护', en: 'It is protected by a password' },
  corrupt: { zh: '文件已损坏', en: 'It is damaged' },
  device_offline: { zh: '保存它的电脑不在线', en: 'The computer that has it is offline' },
  no_device: { zh: '没有可以读取它的电脑', en: 'No computer can read it' },
  device_selection_required: { zh: '需要先选择由哪台电脑读取', en: 'A computer has to be chosen to read it' },
  cloud_parse_required: { zh: '需要在云端读取', en: 'It has to be read in the cloud' },
  cloud_parse_declined: { zh: '你没有允许在云端读取', en: 'You didn’t let it be read in the cloud' },
  not_found: { zh: '找不到文件', en: 'It wasn’t found' },
  expired: { zh: '文件已过期，请重新添加', en: 'It has expired. Add it again' },
  not_allowed: { zh: '没有读取权限', en: 'It may not be read' },
  timeout: { zh: '读取超时', en: 'Reading it took too long' },
  failed: { zh: '读取失败', en: 'It couldn’t be read' },
};

const UNREAD: ReadonlySet<string> = new Set(['not_read', 'failed']);

/** `isUnread`: nothing of it was read. */
export function attachmentReadLines(read: AssistantAttachmentReadState | null | undefined, { t, language }: Speech) {
  if (!read) return { isUnread: false, lines: [] };
  const { status, reason, complete, unitsNotRead, needsOcrUnits, converterRequired, textOnly } = read;
  const isUnread = UNREAD.has(status);
  const parts = [
    !isUnread && !complete && unitsNotRead > 0 && t.unitsNotRead(unitsNotRead),
    needsOcrUnits > 0 && t.unitsNeedOcr(needsOcrUnits),
    converterRequired && reason !== 'converter_required' && REASONS.converter_required[language],
    textOnly && t.onlyItsText,
  ];
  return { isUnread, lines: [reason && REASONS[reason][language], ...parts].filter(line => typeof line === 'string') };
}

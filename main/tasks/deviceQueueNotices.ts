/** What the system says of messages that the person sent from elsewhere. */
import type { DeviceQueueOrigin } from '../../core-adapter/tasks/deviceQueue.ts';
import type { Bilingual } from '../../shared/bilingual.ts';

/** `lost`: it failed, and nobody has its text any more. */
export type QueueNotice = 'running' | 'failed' | 'lost' | 'waiting';

const NAMES: Readonly<Record<NonNullable<DeviceQueueOrigin> | 'other', Bilingual>> = {
  ios: { en: 'your iPhone', zh: 'iPhone' },
  web: { en: 'the web', zh: '网页端' },
  android: { en: 'your Android phone', zh: 'Android 手机' },
  desktop: { en: 'another computer', zh: '另一台电脑' },
  other: { en: 'another device', zh: '其他设备' },
};

export function queueNotice(
  kind: QueueNotice,
  origin: DeviceQueueOrigin,
  count: number,
  language: 'en' | 'zh',
): string {
  const name = NAMES[origin ?? 'other'][language];
  if (language === 'zh') {
    const from = `来自${/^[A-Za-z]/.test(name) ? ' ' : ''}${name}`;
    if (kind === 'running') return `${from} 的消息已在这台电脑上运行`;
    return kind !== 'waiting' ? `${from} 的 1 条消息没能在这台电脑上发出` : `${from}：${count} 条消息等你发送`;
  }
  if (kind === 'running') return `The message from ${name} is now running on this computer`;
  if (kind !== 'waiting') return `A message from ${name} could not be sent on this computer`;
  return `From ${name}: ${count} ${count === 1 ? 'message' : 'messages'} waiting for you to send`;
}

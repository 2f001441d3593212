/** The window's own yes-or-no questions, as an alert of the system whose button says what it does. */
import { isRecord, own } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';

export const CONFIRM_CHOICE_LIMITS = { message: 300, detail: 1000, label: 24 } as const;

/** Tabs and line breaks stay. */
const words = (value: unknown, max: number) =>
  typeof value === 'string' ? cut(value.replace(/[\u0000-\u0008\u000b-\u001f]/g, ' ').trim(), max) : '';

/** Null when nothing can be asked: no message, or no verb for its button. */
export function confirmChoiceOptions(
  request: unknown,
  zh: boolean,
): { box: Electron.MessageBoxOptions; confirmIndex: number } | null {
  if (!isRecord(request)) return null;
  const text = (key: string, max: number) => words(own(request, key), max);
  const message = text('message', CONFIRM_CHOICE_LIMITS.message);
  const verb = text('confirmLabel', CONFIRM_CHOICE_LIMITS.label);
  const detail = text('detail', CONFIRM_CHOICE_LIMITS.detail);
  if (message === '' || verb === '') return null;
  const cancel = text('cancelLabel', CONFIRM_CHOICE_LIMITS.label) || (zh ? '取消' : 'Cancel');
  const box = {
    type: 'none' as const,
    message,
    ...(detail !== '' && { detail }),
    buttons: [verb, cancel],
    defaultId: own(request, 'destructive') === true ? 1 : 0,
    cancelId: 1,
    noLink: true,
  };
  return { box, confirmIndex: 0 };
}

/** The window's own yes-or-no questions, as an alert of the system whose button says what it does. */
import type { ReadConfirmChoice } from '../../window-contract/requests/window.ts';

export function confirmChoiceOptions(
  { message, detail, confirmLabel, cancelLabel, destructive }: ReadConfirmChoice,
  zh: boolean,
): { box: Electron.MessageBoxOptions; confirmIndex: number } {
  const box = {
    type: 'none' as const,
    message,
    ...(detail !== '' && { detail }),
    buttons: [confirmLabel, cancelLabel || (zh ? '取消' : 'Cancel')],
    defaultId: destructive ? 1 : 0,
    cancelId: 1,
    noLink: true,
  };
  return { box, confirmIndex: 0 };
}

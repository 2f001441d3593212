/** Questions that only a person at this computer may answer, each in a box of the system. */
import type { Log } from '../../../shared/log.ts';
import type { AutomationContext } from './automationContext.ts';

export interface PersonAsked {
  automation(): AutomationContext;
  /** On the main window, where there is one. A box that its signal closes answers its cancel button. */
  showMessageBox(box: Electron.MessageBoxOptions): Promise<{ response: number }>;
  log: Pick<Log, 'info' | 'warn'>;
}

export type NativeConfirmOutcome = 'confirmed' | 'cancelled' | 'unavailable' | 'automation_context';

/** The first button cancels: also by Return, by Escape and when the box is closed. */
export const warningBox = (
  words: Pick<Electron.MessageBoxOptions, 'title' | 'message' | 'detail' | 'buttons'>,
): Electron.MessageBoxOptions => ({ type: 'warning', ...words, defaultId: 0, cancelId: 0, noLink: true });

/** Whether a program may be at the controls. Nobody is asked then, and the log says what was refused. */
export function refusesAutomation({ automation, log }: PersonAsked, refused: string): boolean {
  const { automated, reasons } = automation();
  if (automated) log.warn(`${refused} without a dialog: automation context (${reasons.join(', ')}).`);
  return automated;
}

/** Asks with a warning box of two buttons, of which the second one confirms. */
export async function confirmNatively(
  person: PersonAsked,
  refused: string,
  box: Electron.MessageBoxOptions,
): Promise<NativeConfirmOutcome> {
  if (refusesAutomation(person, refused)) return 'automation_context';
  try {
    return (await person.showMessageBox(box)).response === 1 ? 'confirmed' : 'cancelled';
  } catch {
    return 'unavailable';
  }
}

import { isBusy } from '../page/busy.ts';
import { api, ask } from '../state/bridge.ts';
import { settings } from '../state/stores.ts';
import { wordsIn } from '../words/useWords.ts';
import { updateWords } from './updateWords.ts';

/** Asks first where a restart would lose something. */
export async function restartForUpdate(): Promise<void> {
  if (isBusy()) {
    const t = wordsIn(updateWords, settings.get().language);
    const choice = { message: t.restartQuestion, detail: t.restartAbout, confirmLabel: t.restart, destructive: true };
    if ((await ask(api.dialog.confirmChoice(choice))) !== true) return;
  }
  await ask(api.update.apply());
}

import type { Connection } from '../chromium/connection.ts';
import { start } from '../session/settings.ts';
import { onCall } from './calls.ts';
import { host } from './host.ts';
import { openMenuBar } from './menuBar.ts';
import { personAt } from './person.ts';
import { changeSettings } from './settings.ts';
import { systemPage } from './systemPage.ts';

/** Joins the native surfaces to the running browser. `hasPerson`: somebody sits before it, and no test answers. */
export async function connectBrowser(connection: Connection, { hasPerson }: { hasPerson: boolean }) {
  const { clipboard, readComputer } = systemPage(connection);
  host.clipboard = clipboard;
  if (!hasPerson) return;
  host.person = personAt(connection);
  // Wanted before the first window, unlike what only the browser knows.
  const { locale } = Intl.DateTimeFormat().resolvedOptions();
  changeSettings({ locale, systemLocale: locale, preferredLanguages: [locale] });
  const stop = onCall(call => {
    if (call.member !== 'Menu.setApplicationMenu') return;
    stop();
    void openMenuBar();
  });
  const { displays, ...computer } = await readComputer();
  changeSettings({ ...computer, ...(displays && !start.playsMac && { displays }) });
}

/** What a person does in the window, and what they see of it. A changed page is followed here. */

import { setTimeout as pause } from 'node:timers/promises';
import { until } from '../../shared/testing/until.ts';
import type { LocalCore } from '../../stand-ins/core/localCore.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { LaunchedApplication } from './launch.ts';
import type { Page } from './page.ts';

declare const veskBrell: WindowApi;

/** Goes in with a password, wherever the sign-in page was left. */
export async function signIn(page: Page, { email, password }: { email: string; password: string }): Promise<void> {
  await page.click({ role: 'textbox', name: 'E-mail or user name' });
  await page.press('Control+a');
  await page.type(email);
  await page.type(password, { role: 'textbox', name: 'Password' });
  await page.press('Enter');
  await isIn(page);
}

/** Types without looking where: whoever has the keys of the window by then gets the next one. */
export async function typeOn({ electron }: LaunchedApplication, text: string): Promise<void> {
  for (const letter of text) {
    for (const { id } of await electron.pages()) {
      const { result } = (await electron.protocol(id, 'Runtime.evaluate', { expression: 'document.hasFocus()' })) as {
        result: { value: boolean };
      };
      if (!result.value) continue;
      await electron.type(id, letter);
      break;
    }
    await pause(50);
  }
}

/** Waits until somebody can write. */
export const isIn = (page: Page): Promise<void> => page.click({ role: 'textbox', name: 'Message' });

export async function signOut(page: Page): Promise<void> {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Sign out' });
  await page.waitForText('Sign in to VeskBrell');
}

/** The question comes once, after the first sign-in. */
export async function allowDesktop(page: Page): Promise<void> {
  await page.click('.SideRow:has(.SideRow-badge)');
  await page.waitForText('Let VeskBrell use this computer?');
  await decide(page, 'Allow');
  await page.waitFor(() => !document.querySelector('.SideRow-badge'));
  await page.click({ role: 'button', name: 'New chat' });
}

export async function say(page: Page, text: string): Promise<void> {
  // An answer whose words are there may take another moment to end, and would take the message along.
  await page.evaluate(async () => {
    for (let looks = 0; looks < 20 && !document.querySelector('.Composer-send'); looks++) {
      await new Promise(resolve => setTimeout(resolve, 50));
    }
  });
  await page.type(text, { role: 'textbox', name: 'Message' });
  const before = await page.evaluate(lastQuestion);
  await page.press('Enter');
  // One that is refused never stands there.
  for (let looks = 0; looks < 40 && (await page.evaluate(lastQuestion)) === before; looks++) await pause(50);
}

/** Says this, and holds its answer after so many steps of the run, until `runs.pace` lets it go on. */
export async function sayHalfway(page: Page, { runs, people }: LocalCore, text: string, steps: number): Promise<void> {
  const all = () => runs.of(people.user.userId);
  const before = all().length;
  runs.pace(0);
  await say(page, text);
  await until('Core answers', () => all().length > before);
  runs.play(all()[0]!.run.runId, steps);
}

/** Which message of the person stands last, and as which it is counted. */
function lastQuestion(): string {
  const questions = [...document.querySelectorAll('article.Question')];
  return `${questions.length} ${questions.at(-1)?.textContent}`;
}

/** Takes files along with the next message. */
export async function addFiles(page: Page, files: string[]): Promise<void> {
  await page.click({ role: 'button', name: 'Add' });
  await page.click({ role: 'menuitem', name: 'Files…' });
  await page.chooseFiles('input[type=file]', files);
}

const ANSWER = 'article[aria-label="Assistant"]';

/** The newest answer, as far as it has come, without what stands around it. */
export const answerText = (page: Page): Promise<string> =>
  page.evaluate(selector => {
    const answer = [...document.querySelectorAll(selector)].at(-1);
    return answer?.querySelector('.Markdown')?.textContent ?? '';
  }, ANSWER);

/** Waits until the newest answer is complete, and gives it. What uses a whole desktop takes its time. */
export async function wholeAnswer(page: Page, { waits = 1 } = {}): Promise<string> {
  // Until the answer has begun, the message stands last, and the answer before it is none to wait for.
  const isWhole = () =>
    page.waitFor(
      selector => [...document.querySelectorAll(selector)].at(-1)?.getAttribute('aria-busy') === 'false',
      `${ANSWER}, article.Question`,
    );
  for (let left = waits; left > 1; left--) {
    const done = await isWhole().catch(() => false);
    if (done) return answerText(page);
  }
  await isWhole();
  return answerText(page);
}

/** Writes down every stage of the newest answer. Gives those so far. */
export async function answersSeen(page: Page): Promise<() => Promise<string[]>> {
  await page.evaluate(selector => {
    const stages: string[] = [];
    Object.assign(window, { stages });
    new MutationObserver(() => {
      const answer = [...document.querySelectorAll(selector)].at(-1);
      const text = answer?.querySelector('.Markdown')?.textContent ?? '';
      if (text !== (stages.at(-1) ?? '')) stages.push(text);
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  }, ANSWER);
  return () => page.evaluate(() => (window as unknown as { stages: string[] }).stages);
}

export const openConversation = (page: Page, title: string): Promise<void> =>
  page.click({ role: 'button', name: title });

/** Answers what waits for the person, as soon as a click counts there. */
export const decide = (page: Page, name: string): Promise<void> => page.click({ role: 'button', name });

/** Allows more than this once, by a row of the menu: what is allowed, and its rule. */
export async function allowMore({ page, electron }: LaunchedApplication, row: string): Promise<void> {
  // Who chooses sooner can't have read it.
  await electron.answerMenu(row, 300);
  await decide(page, 'Allow more');
}

/** Closes what is in sight beside the chat. */
export const closeView = (page: Page): Promise<void> => page.click('.PaneTab[data-shown] > .PaneTab-close');

/** Opens a terminal in the folder, beside the chat. */
export async function openShell({ page, electron, pageAt }: LaunchedApplication, folder: string): Promise<Page> {
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  await electron.answerOpenDialog([folder]);
  await electron.answerMessageBox('Open Terminal');
  await page.press('Control+j');
  await page.click({ role: 'button', name: 'Add a folder…' });
  await page.click({ role: 'button', name: 'Terminal' });
  return pageAt('terminal-view');
}

/** Beside the chat, with the focus in its address field; or at this address. */
export async function openBrowser({ page }: LaunchedApplication, address = '') {
  await page.press('Control+j');
  await page.click({ role: 'button', name: 'Browser Look around together, take over at any time' });
  await page.waitFor(() => document.activeElement?.getAttribute('aria-label') === 'Address or search');
  if (address === '') return;
  await page.type(address);
  await page.press('Enter');
}

/** What an answer brought, beside the chat. */
export const openResult = (page: Page): Promise<void> => page.click('.ResultCard-open');

/** From the menu of its card. */
export async function chooseForResult(page: Page, name: string): Promise<void> {
  await page.click({ role: 'button', name: 'More' });
  await page.click({ role: 'menuitem', name });
}

/** Among changes, a line that came into a file. */
export const seeAdded = (page: Page, line: string): Promise<boolean> =>
  page.waitFor(
    wanted =>
      [...document.querySelectorAll('.DiffLines ins')].some(one => one.checkVisibility() && one.textContent === wanted),
    line,
  );

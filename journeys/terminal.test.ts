import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { until } from '../shared/testing/until.ts';
import type { WindowApi } from '../window-contract/api.ts';
import type { TerminalViewApi } from '../window-contract/terminal/localTerminalContracts.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { openShell, say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;
declare const veskTerminalView: TerminalViewApi;

/** Waits until the terminal shows a line of this form. */
const waitForLine = (view: Page, form: string) =>
  view.waitFor(wanted => {
    const rows = [...document.querySelectorAll('.xterm-rows > div')];
    return rows.some(row => new RegExp(wanted).test((row.textContent ?? '').trimEnd()));
  }, form);

/** By three clicks. */
async function selectLine(view: Page, line: string) {
  const { x, y } = await view.evaluate(wanted => {
    const row = [...document.querySelectorAll('.xterm-rows > div')].find(one => one.textContent?.trimEnd() === wanted)!;
    const { x, y } = row.getBoundingClientRect();
    return { x, y };
  }, line);
  const at = { x: x + 5, y: y + 5, button: 'left', buttons: 1 } as const;
  for (const clickCount of [1, 2, 3]) {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await view.protocol('Input.dispatchMouseEvent', { type, clickCount, ...at });
    }
  }
}

test('a person works in a terminal, and lets the assistant type there but for passwords', async () => {
  await using desk = await setUpDesk();
  const folder = join(desk.folder, 'site');
  const left = `sleep 98765${process.pid}`;
  {
    await using application = await desk.start();
    const { page } = application;
    await signIn(page, desk.core.people.user);
    mkdirSync(folder);
    const view = await openShell(application, folder);
    await waitForLine(view, '[$#%]$');

    // Whoever had the page in their hands could still not write.
    await view.evaluate(() => veskTerminalView.input('touch forged\r'));
    await view.type('echo typed');
    await application.electron.leaveWindow();
    await application.electron.comeBack();
    await view.type(' $((50-8)); mkdir made');
    await view.press('Enter');
    await waitForLine(view, '^typed 42$');
    assert.deepEqual(readdirSync(folder), ['made'], 'and nothing forged');
    await selectLine(view, 'typed 42');
    await view.press('Control+Shift+c');
    await until('The line is copied', async () => (await application.electron.readClipboard()) === 'typed 42');

    // Back from a message by its tab.
    await page.click({ role: 'textbox', name: 'Message' });
    await page.click('.PaneBar-views [role="tab"]');
    await view.waitFor(() => document.hasFocus());
    await view.type('echo back $((50-8))');
    await view.press('Enter');
    await waitForLine(view, '^back 42$');

    await say(page, '/terminal `printf "Password: "; read a; echo "got $a"`');
    await waitForLine(view, '^Password:$');
    await page.waitForText('Type it yourself');
    // Nobody has read it sooner.
    await pause(600);
    await page.click('.PaneBar-views [role="tab"]');
    await view.waitFor(() => document.hasFocus());
    await view.type('hunter2');
    await view.press('Enter');
    const answer = await wholeAnswer(page);
    assert.match(answer, /The terminal says/);
    assert.doesNotMatch(answer, /hunter2/);
    assert.doesNotMatch(application.output(), /hunter2/);
    // Whoever went there by themselves goes on there.
    await view.type('echo on $((50-8))');
    // The window's own key is none of the shell's.
    await view.press('Control+j');
    await page.waitFor(() => !document.querySelector('.ViewPlace')?.checkVisibility());
    await page.press('Control+j');
    await view.waitFor(() => document.hasFocus());
    await view.press('Enter');
    await waitForLine(view, '^on 42$');
    const done = await page.evaluate(() => veskBrell.localRunner.listAppAccess());
    assert.deepEqual(done.ok && done.value.runs.flatMap(({ calls }) => calls.map(({ tool }) => tool)), [
      'app.terminal.send',
    ]);

    // What they type ahead is no answer to what it asks later.
    await say(page, '/terminal `sleep 2; printf "Delete?"; read a; echo "[$a]"`');
    await waitForLine(view, 'sleep 2');
    await view.click('.xterm');
    await view.type('echo ahead $((50-8))');
    await view.press('Enter');
    await page.waitForText('Your line follows');
    await waitForLine(view, '^Delete\\?$');
    await pause(1_200);
    await view.type('n');
    await view.press('Enter');
    await waitForLine(view, '^\\[n\\]$');
    await waitForLine(view, '^ahead 42$');
    await wholeAnswer(page);

    // A script of the person's waits for Enter, which the assistant's line would be.
    await view.type('sh -c "printf Deploy?; read a; echo [\\$a]"');
    await view.press('Enter');
    await waitForLine(view, '^Deploy\\?$');
    await say(page, '/terminal `echo theirs`');
    await page.waitForText('Close your program here first');
    await view.click('.xterm');
    await view.press('Enter');
    await waitForLine(view, '^\\[\\]$');
    assert.match(await wholeAnswer(page), /theirs/);

    await view.type('exit');
    await view.press('Enter');
    await page.waitForText('Open again');
    // Whoever writes on means the chat.
    await pause(2_200);
    await application.electron.type(view.id, 'o');
    await page.waitFor(() => document.querySelector('textarea')?.value === 'o');
    await page.press('Backspace');
    await page.click({ role: 'button', name: 'Open again' });
    await view.waitFor(() => document.hasFocus());
    await waitForLine(view, '^[^ ]*[$#%]$');
    await view.type('echo again $((50-8))');
    await view.press('Enter');
    await waitForLine(view, '^again 42$');
    assert.equal(await page.evaluate(() => document.querySelector('textarea')?.value), '');

    await view.type(`trap '' HUP; ${left}`);
    await view.press('Enter');
    await view.waitFor(wanted => document.querySelector('.xterm-rows')?.textContent?.includes(wanted), left);
  }
  assert.ok(!spawnSync('ps', ['-A', '-o', 'args=']).stdout.includes(left), 'a program outlived the application');
});

import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { gunzipSync } from 'node:zlib';
import { commandRoutes } from '../core-contracts/commands/routes.ts';
import { signedDeviceRoutes } from '../core-contracts/device-node/routes.ts';
import { projectRoutes } from '../core-contracts/projects/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import {
  chooseForResult,
  closeView,
  decide,
  openConversation,
  say,
  seeAdded,
  signIn,
  wholeAnswer,
} from './testing/person.ts';

declare const veskBrell: WindowApi;

const button = (name: string) => ({ role: 'button', name });

test('a person imports a folder, works on it with the assistant, and keeps what both have written', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'garden');
  mkdirSync(join(folder, 'beds'), { recursive: true });
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  write('plan.md', 'Sow peas\nWater them\n');
  write('beds/south.md', 'Beans\n');
  write('film.mp4', 'film');

  await page.click(button('Projects'));
  await electron.answerOpenDialog([folder]);
  await page.click(button('Copy a folder to the cloud…'));
  await page.waitForText('Last synced');
  await page.click(button('Files'));
  await page.click(button('film.mp4 4 B'));
  await page.waitForText('The project doesn’t hold its content.');
  await page.click(button('garden'));
  await page.type('beans', { role: 'searchbox', name: 'Search in files' });
  await page.click(button('beds/south.md Beans Line 1'));
  await page.waitFor(() => document.querySelector('.FilesView code')?.textContent?.trim() === 'Beans');
  // On a slow line: what is typed after the press stays.
  const newRule = { role: 'textbox', name: 'New rule' };
  const slow = Promise.withResolvers<void>();
  const isRule = ({ method, path }: { method: string; path: string }) => method === 'POST' && path.endsWith('/memory');
  desk.core.steerAll({ until: slow.promise, times: 1, when: isRule });
  await page.type('Write short lists.', newRule);
  await page.click(button('Add'));
  await page.type(' Often.', newRule);
  slow.resolve();
  await page.waitForText('Write short lists.');
  await page.waitFor(() =>
    [...document.querySelectorAll('input')].some(({ value }) => value === 'Write short lists. Often.'),
  );
  await page.click(newRule);
  await page.press('Control+a');
  await page.press('Backspace');
  await page.click('.ProjectRules-whole > summary');
  await page.waitForText('- Write short lists.');

  // Who types on while it is saved stays in its field.
  await page.click(button('Change'));
  await page.waitFor(() => document.activeElement?.matches('.ProjectRules-edit input'));
  await page.press('Control+a');
  await page.type('Write short texts');
  const edited = Promise.withResolvers<void>();
  desk.core.steerAll({ until: edited.promise, times: 1, when: one => one.method !== 'GET' && /memory/.test(one.path) });
  await page.press('Enter');
  await page.type(' and');
  edited.resolve();
  await page.waitFor(() => !document.querySelector('.ProjectRules-edit [aria-busy]'));
  await page.type(' lists.');
  assert.equal(
    await page.evaluate(() => (document.activeElement as HTMLInputElement).value),
    'Write short texts and lists.',
  );
  await page.press('Enter');
  await page.waitForText('Write short texts and lists.');

  // The rule is changed elsewhere while the person changes it here: neither text is lost.
  await page.click(button('Change'));
  await page.waitFor(() => document.activeElement?.matches('.ProjectRules-edit input'));
  await page.press('Control+a');
  await page.type('Write short lists. Always.');
  await page.evaluate(async () => {
    const projects = await veskBrell.project.list();
    const projectId = Array.isArray(projects) ? projects[0]!.id : '';
    const { payload } = await veskBrell.core.projectRulesRequest({ op: 'entries', projectId });
    const [{ sha256: entrySha256 }] = (payload as { entries: [{ sha256: string }] }).entries;
    await veskBrell.core.projectRulesRequest({ op: 'editEntry', projectId, entrySha256, text: 'Write long lists.' });
  });
  await page.click(button('Save'));
  await page.waitForText('This rule was changed elsewhere.');
  await page.click(button('Save'));
  await page.waitFor(() =>
    ['Write long lists.', 'Write short lists. Always.'].every(rule =>
      [...document.querySelectorAll('.Card-words > div:first-child')].some(one => one.textContent === rule),
    ),
  );

  await page.click(button('Preview'));
  await page.click(button('Start the preview'));
  await page.waitForText('Ready');
  const served = await application.pageAt('/v1/project-workspace-preview/');
  await served.waitForText('The project runs');
  await served.evaluate(() => void Object.assign(window, { written: 'Beans' }));
  await page.click(button('Files'));
  await page.waitFor(() => document.querySelector('.Pane .ViewPlace')?.checkVisibility() !== true);
  await page.click({ role: 'tab', name: 'Preview' });
  await page.waitFor(() => document.querySelector('.Pane .ViewPlace')?.checkVisibility());
  assert.equal(await served.evaluate(() => Reflect.get(window, 'written')), 'Beans', 'out of sight it stays as it was');
  const saved = join(desk.folder, 'garden.veskproject.json.gz');
  await electron.answerSaveDialog(saved);
  await page.click(button('Download the project…'));
  await page.waitFor(() => !document.querySelector('.CloudPreview-download [aria-busy]'));
  await page.click(button('Stop'));
  await page.waitForText('The preview has stopped');
  await page.waitForText('Stopped');
  assert.match(gunzipSync(readFileSync(saved)).toString(), /beds\/south\.md/);

  // The assistant plans a change, and the person makes one in the folder.
  await page.click('.PageHeader .Button');
  await say(page, '/plan');
  await wholeAnswer(page);
  // It waits for the person also when the window has heard nothing of it.
  await page.evaluate(() => location.reload());
  await page.click(button('View'));
  await seeAdded(page, 'Beans (checked)');
  write('beds/south.md', 'Beans and corn\n');
  // Core did it, and its answer is lost: the person is told what is.
  desk.core.steer(commandRoutes.confirm, { cutAfterBytes: 9, times: 1 });
  await decide(page, 'Apply');
  await page.waitForText('The project has them now.');
  await closeView(page);
  await page.click(button('Projects'));
  await page.click(button('garden Edits in “garden” wait to be synced'));
  await page.click(button('Sync'));
  await page.waitForText('One file was changed in both places. The project has both versions. beds/south.md');
  assert.equal(readFileSync(join(folder, 'beds/south.md'), 'utf8'), 'Beans and corn\n');
  await page.click(button('Look at the files'));
  await page.click(button('beds'));
  await page.click(button('south (garden).md 15 B'));
  await page.waitForText('Beans and corn');
  await page.click(button('beds'));
  await page.click(button('south.md 16 B'));
  await page.waitForText('Beans (checked)');

  // Back to the first state, which has neither.
  await page.click(button('Changes'));
  await electron.answerMenu([2]);
  await page.click('.PaneMenu');
  await page.click(button('Go back to this'));
  await page.waitForText('The project is as it was then.');
  await page.click({ role: 'tab', name: 'Files' });
  await page.click(button('beds'));
  await page.waitFor(() => document.querySelector('.FilesView-list')?.textContent === 'south.md6 B');

  // What the person writes here counts when they have seen what it changes.
  await page.click(button('south.md 6 B'));
  await page.click(button('Edit'));
  await page.waitFor(() => document.activeElement?.matches('.FilesView-edit textarea'));
  await page.type('Early ');
  await page.click(button('Check the change…'));
  await page.click(button('Apply'));
  await page.waitForText('The project has them now.');
  await page.waitForText('Early');

  // Core has another folder for the project by now. The page says so, and offers no sync any more.
  await closeView(page);
  const error = { code: 'local_import_binding_revoked', message: 'Another folder has it.' };
  desk.core.steer(signedDeviceRoutes.importFolderAgain, { status: 409, body: { ok: false, error } });
  await page.click(button('Sync'));
  await page.waitForText('The project no longer syncs with this folder.');
  await page.waitForText('Doesn’t sync with a folder on this computer');
});

test('a chat becomes a project, and takes in what its answers bring', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await openConversation(page, 'Packing for the coast');
  await page.click(button('More for this chat'));
  await page.click({ role: 'menuitem', name: 'Make it a project…' });
  await page.click({ role: 'textbox', name: 'Name of the project' });
  await page.press('Control+a');
  await page.type('The coast');
  // What Core has refused is never asked for again under the same key.
  const refusal = { ok: false, error: { code: 'assistant_conversation_version_conflict', message: 'Changed.' } };
  desk.core.steer(projectRoutes.promote, { status: 409, body: refusal, times: 1 });
  await decide(page, 'Create');
  await page.waitForText('The chat has just changed.');
  // The answer is lost on its way. The same request again makes no second project.
  desk.core.steer(projectRoutes.promote, { cutAfterBytes: 9, times: 1 });
  await decide(page, 'Create');
  await page.waitForText('In the cloud');
  const keys = desk.core.requests(projectRoutes.promote).map(({ text }) => JSON.parse(text).idempotencyKey);
  assert.deepEqual([keys.length, new Set(keys).size], [3, 2]);
  await page.click(button('Projects'));
  await page.waitForText('The coast');
  assert.equal(await page.evaluate(() => document.querySelectorAll('.ProjectsPage li').length), 1);
  await page.click('.ProjectsPage .Row-press');
  await page.click('.ProjectsPage .Row-press');

  await say(page, '/document');
  await wholeAnswer(page);
  await chooseForResult(page, 'Add to the project');
  await page.waitForText('Planned changes');
  await page.click(button('Apply'));
  await page.waitForText('The project has them now.');
  await page.waitForText('In the project');
});

test('a project gets a folder on this computer, and moves into one that the person chooses', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/folder');
  await wholeAnswer(page);
  await page.waitForText('The folder of “Trip to the sea”: ~/Documents/VeskBrell Projects/Trip to the sea');
  const own = join(desk.folder, 'sea');
  mkdirSync(own);
  writeFileSync(join(own, 'plan.md'), 'mine');
  writeFileSync(join(desk.folder, 'home/Documents/VeskBrell Projects/Trip to the sea/plan.md'), 'planned');
  await electron.answerOpenDialog([own]);
  await page.click(button('Choose a folder…'));
  await page.waitForText(`The folder of “Trip to the sea”: ${own}`);
  await page.waitForText('one came under a new name');
  assert.equal(readFileSync(join(own, 'plan (2).md'), 'utf8'), 'planned');

  // Work that needs a folder of the person's own goes on once they have chosen one.
  await say(page, '/folder mine');
  await page.waitForText('To go on with “Sort the photos”');
  await wholeAnswer(page);
  mkdirSync(join(desk.folder, 'photos'));
  await electron.answerOpenDialog([join(desk.folder, 'photos')]);
  desk.core.steer(runRoutes.create, { status: 503, times: 1 });
  await page.click(button('Choose a folder…'));
  // The folder stays chosen.
  await page.waitForText('The folder is chosen, but the work hasn’t gone on yet.');
  await page.click(button('Try again'));
  await page.waitForText('Please go on there.');
  await wholeAnswer(page);
  assert.ok(!(await page.evaluate(() => document.body.textContent.includes('To go on with'))));
});

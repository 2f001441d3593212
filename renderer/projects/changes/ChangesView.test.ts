import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';
import { openPages, type ScenePage } from '../../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const button = (name: string) => ({ role: 'button', name });
const FOOTER = 'parts/Footer.html';

async function openChanges() {
  const page = await pages.open({ scene: 'changes', width: 1280 });
  await page.waitFor(() => document.querySelectorAll('.DiffLines').length === 3);
  return page;
}
/** The runs of the folder from now on, made of those of the scene. */
async function setRuns(page: ScenePage, make: (runs: RunChangesWithFacts[]) => RunChangesWithFacts[]) {
  const listed = await page.evaluate(() => fake.answers['localRunner:listChanges']!(''));
  assert.ok(listed.ok);
  await page.answer('localRunner:listChanges', { ok: true, value: make(listed.value) });
}
const focused = (page: ScenePage) =>
  page.evaluate(() => {
    const { ariaLabel, textContent } = document.activeElement!;
    return ariaLabel ?? textContent;
  });

test('by keyboard one goes from file to file, into one, and takes it back without losing the place', async () => {
  const page = await openChanges();
  await page.answer('localRunner:revert', { ok: true, value: { reverted: [FOOTER], conflicts: [] } });
  await page.evaluate(() => document.querySelector<HTMLElement>('.ChangedRows button')!.focus());
  await page.press('ArrowDown');
  await page.press('ArrowDown');
  await page.waitFor(() => document.querySelector('.ChangedRows [aria-current]')?.textContent?.includes('Footer'));
  await page.press('Enter');
  assert.equal(await focused(page), FOOTER);
  await page.press('Tab');
  assert.equal(await focused(page), `Undo ${FOOTER}`);
  await page.press('Enter');
  await page.waitForText('1 undone');
  assert.equal(await focused(page), 'Undone');
  // Held down or pressed again, it asks for nothing more.
  await page.press('Enter');
  assert.deepEqual(
    (await page.asked('localRunner:revert')).map(([, ...args]) => args),
    [['r1', [FOOTER]]],
  );
  await page.close();
});

test('where the answer to an undo is lost, it says what became of the file', async () => {
  const cases = [
    ['reverted', '1 undone'],
    ['unchanged_since_run', 'Nothing was undone.'],
    ['unknown', 'It isn’t clear whether this was done.'],
  ] as const;
  for (const [state, told] of cases) {
    const page = await openChanges();
    await page.answer('localRunner:revert', { ok: false, code: 'runner_connection_lost', unclear: true });
    await setRuns(page, runs =>
      runs.map(run => ({
        ...run,
        files: run.files.map(file => (file.path === FOOTER ? { ...file, state } : file)),
      })),
    );
    await page.click(button(`Undo ${FOOTER}`));
    await page.waitForText(told);
    await page.close();
  }
});

test('what is looked at stays while new changes come', async () => {
  const page = await openChanges();
  const shown = () => page.evaluate(() => document.querySelector('.PaneMenu')!.textContent);
  await setRuns(page, ([run]) => [{ ...run!, runId: 'r2', title: 'Something else', files: run!.files.slice(1) }, run!]);
  const [folder] = await page.evaluate(() => fake.answers['localRunner:listBindings']!());
  await page.perform({ emit: ['localRunner:changes', { rootId: folder!.rootId, runId: 'r2', source: 'broker' }] });
  await page.waitForText('New changes');
  assert.equal(await shown(), 'This answer');
  await page.click(button('New changes'));
  await page.waitForText('2 files');
  assert.equal(await shown(), 'Something else');
  await page.close();
});

test('once all was undone, that is said once, and nothing counts as changed', async () => {
  const page = await openChanges();
  const files = ['content/opening-hours.json', 'pages/Home.html', FOOTER];
  await page.answer('localRunner:revert', { ok: true, value: { reverted: files, conflicts: [] } });
  const undo = (runs: RunChangesWithFacts[]) => {
    const [run] = runs as [RunChangesWithFacts];
    // The undoing is a change of the person's own.
    const byPerson = { ...run, runId: 'local_ui_revert_1', title: null };
    return [byPerson, { ...run, files: run.files.map(file => ({ ...file, state: 'reverted' as const })) }];
  };
  await setRuns(page, undo);
  await page.click(button('Undo all'));
  await page.waitFor(() => document.querySelector('.ToolsPlace > .Button')?.textContent === 'Undone');
  const seen = await page.evaluate(() =>
    [...document.querySelectorAll('.Pane small, .Pane b[class], .Pane .Button')]
      .filter(one => getComputedStyle(one).visibility !== 'hidden')
      .flatMap(one => one.textContent?.trim() || []),
  );
  assert.deepEqual(
    seen.filter(text => /undone|[+−]\d|files?$/i.test(text)),
    ['Undone'],
  );
  await page.close();

  const empty = await pages.open({ scene: 'pane-empty', width: 1280 });
  await empty.waitForText('files changed');
  await setRuns(empty, undo);
  const [folder] = await empty.evaluate(() => fake.answers['localRunner:listBindings']!());
  await empty.perform({ emit: ['localRunner:changes', { rootId: folder!.rootId, runId: null, source: 'run' }] });
  await empty.waitFor(() => !document.body.textContent.includes('files changed'));
  await empty.close();
});

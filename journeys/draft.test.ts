import assert from 'node:assert/strict';
import { test } from 'node:test';
import { previewRoutes } from '../core-contracts/previews/routes.ts';
import { until } from '../shared/testing/until.ts';
import { nativeImage } from '../stand-ins/electron/surfaces/nativeImage.ts';
import { setUpDesk } from './testing/desk.ts';
import type { LaunchedApplication } from './testing/launch.ts';
import { say, signIn, typeOn, wholeAnswer } from './testing/person.ts';

/** Waits until the page in the pane has the dark green of its header. */
async function seesHeader({ electron }: LaunchedApplication) {
  await until('The page is in sight', async () => {
    const picture = nativeImage.createFromBuffer(Buffer.from(await electron.windowPicture(), 'base64'));
    const { width } = picture.getSize();
    const [blue, green, red] = picture.crop({ x: width - 12, y: 120, width: 1, height: 1 }).toBitmap();
    return red! < 90 && green! > 80 && blue! > 80;
  });
}

test('a page comes beside the chat while it is written, and the finished one takes its place', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  const { runs, people, accounts } = desk.core;
  await signIn(page, people.user);
  const { userId } = accounts.byEmail(people.user.email)!;
  const newest = () => runs.of(userId)[0]!.run.runId;
  /** Nobody is told later what a page was like while nobody followed it. */
  async function writeUntilShown() {
    for (let left = 30; left > 0 && !(await page.text()).includes('Page in progress'); left--) {
      runs.play(newest(), 1);
      await new Promise(resolve => setTimeout(resolve, 50));
    }
  }
  runs.pace(0);
  await say(page, '/webpage');
  await page.waitFor(() => document.querySelector('article[aria-label="Assistant"]') !== null);
  await writeUntilShown();
  runs.play(newest(), 32);
  await application.pageAt('vesk-artifact:');
  await seesHeader(application);
  await application.electron.clickWindow({ x: 900, y: 300 });
  await typeOn(application, 'a b');
  await page.waitFor(() => document.querySelector<HTMLTextAreaElement>('.Composer-field')!.value === 'a b');
  for (const key of ['Control+a', 'Backspace']) await page.press(key);

  runs.pace(30);
  await wholeAnswer(page);
  await application.pageAt('/renderer/v1/pages/');
  await page.waitFor(() => !document.body.textContent!.includes('Page in progress'));
  await seesHeader(application);

  runs.pace(0);
  await say(page, '/webpage broken');
  await page.waitFor(() => document.querySelectorAll('article[aria-label="Assistant"]').length === 2);
  await writeUntilShown();
  // The person looks at something else, so it does not come by itself.
  await page.click('.PaneTab:last-child [role="tab"]');
  runs.play(newest());
  await page.waitForText('This page was not finished.');
});

test('where Core sends no parts of a page, its own viewer shows it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  const { core } = desk;
  core.steer(previewRoutes.draftFrame, { status: 404 });
  await signIn(page, core.people.user);
  await say(page, '/webpage');
  await application.pageAt('/renderer/v1/pages/');
  assert.equal(core.requests(previewRoutes.draftLaunch).length, 1);
  await wholeAnswer(page, { waits: 2 });
  await core.requestTo(previewRoutes.artifactLaunch);
});

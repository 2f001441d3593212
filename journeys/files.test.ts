import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { attachmentRoutes } from '../core-contracts/attachments/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { until } from '../shared/testing/until.ts';
import { emptyFilm } from '../stand-ins/core/chat/films.ts';
import { setUpDesk } from './testing/desk.ts';
import { addFiles, isIn, say, signIn, wholeAnswer } from './testing/person.ts';

const MB = 1024 * 1024;
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR4nGNk+M/AwMDAxAADDAwMDAAAD/4BA/uQNqUAAAAASUVORK5CYII=',
  'base64',
);

test('files go along with a message, and are found in the conversation again', async () => {
  await using desk = await setUpDesk();
  const folder = join(desk.folder, 'mine');
  mkdirSync(folder);
  const file = (name: string, bytes: Uint8Array | string) => {
    writeFileSync(join(folder, name), bytes);
    return join(folder, name);
  };
  const report = randomBytes(6 * MB);
  const files = [
    file('Kitchen.png', PICTURE),
    file('Report.pdf', report),
    file('notes', 'Where the plants stand'),
    file('nothing.txt', ''),
    file('engine.obj', randomBytes(100)),
  ];
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await addFiles(page, files);
  await page.waitForText('The file is empty');
  await page.waitForText('This kind of file can’t be added');
  await say(page, 'What are these?');
  await wholeAnswer(page);
  assert.equal(desk.core.requests(attachmentRoutes.uploadContent).length, 1, 'only the large one by itself');
  assert.equal(desk.core.requests(attachmentRoutes.register).length, 2);

  await page.evaluate(() => location.reload());
  await page.waitFor(() => document.readyState === 'complete');
  await isIn(page);
  await page.waitForText('Report.pdf');
  await page.click({ role: 'button', name: 'Download “Report.pdf”' });
  await page.click({ role: 'button', name: 'Show in folder' });

  await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['Water them'], 'plants.txt', { type: 'text/plain' }));
    const over = document.querySelector('.Transcript-scroller')!;
    for (const kind of ['dragover', 'drop']) {
      over.dispatchEvent(new DragEvent(kind, { dataTransfer, bubbles: true, cancelable: true }));
    }
  });
  await page.waitForText('plants.txt');
  assert.equal(await page.evaluate(() => document.querySelector('[data-drop]')), null, 'nothing is dragged any more');
  const [shown] = await application.electron.calls('shell.showItemInFolder');
  assert.ok(report.equals(readFileSync(String(shown?.args[0]))));
});

test('a file whose line breaks is sent up again, and a folder comes with what fits of it', async () => {
  await using desk = await setUpDesk();
  const folder = join(desk.folder, 'home', 'Offers');
  mkdirSync(join(folder, 'plans'), { recursive: true });
  for (const name of ['first.txt', 'second.txt', 'engine.obj', 'plans/third.txt']) {
    writeFileSync(join(folder, name), name.endsWith('.obj') ? randomBytes(64) : `This is ${name}.`);
  }
  const film = join(folder, '..', 'Walk.pdf');
  writeFileSync(film, randomBytes(5 * MB));
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, 'Hello');
  await wholeAnswer(page);

  const { uploadContent } = attachmentRoutes;
  desk.core.steer(uploadContent, { cutAfterReceived: MB, times: 1 });
  await addFiles(page, [film]);
  await page.waitForText('Connection lost: try again');
  await page.click({ role: 'button', name: 'Upload “Walk.pdf” again' });
  await page.waitFor(() => document.querySelector('.FileChip[data-bad]') === null);

  await electron.answerOpenDialog([folder]);
  await page.click({ role: 'button', name: 'Add' });
  await page.click({ role: 'menuitem', name: 'Folder…' });
  await page.click({ role: 'button', name: '3 of 4 files fit' });
  await page.waitForText('engine.obj');
  await page.click({ role: 'button', name: 'Show in folder' });
  await page.press('Escape');
  await electron.fillClipboard({ 'text/plain': join(folder, 'first.txt') });
  await page.click('textarea');
  await page.press('Control+V');
  await page.waitFor(() => document.querySelector('.FileChip-origin')?.textContent === ' · ~/Offers');
  // It goes by itself once the file is there.
  await say(page, 'Where does the table fit?');
  await page.waitForText('and attached 6 files');
  assert.equal((await electron.calls('shell.showItemInFolder')).length, 1);
});

test('a video goes up in parts, and is shown with its length once Core has looked into it', async () => {
  await using desk = await setUpDesk();
  const film = join(desk.folder, 'Garden.mp4');
  const bytes = Buffer.concat([emptyFilm({ seconds: 83, width: 1_280, height: 720 }), randomBytes(33 * MB)]);
  writeFileSync(film, bytes);
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await say(page, 'Hello');
  await wholeAnswer(page);
  const { uploadContent } = attachmentRoutes;
  desk.core.steer(uploadContent, { cutAfterReceived: MB, times: 1 });
  await addFiles(page, [film]);
  await say(page, 'Which plants are these?');
  await page.waitForText('and attached one file');
  const ranges = desk.core.requests(uploadContent).map(({ headers }) => headers['content-range']?.split('/')[0]);
  assert.deepEqual(ranges, ['bytes 0-33554431', `bytes 33554432-${bytes.length - 1}`], 'the broken line was overcome');
  await page.waitForText('1:23 · 1280×720 · 33 MB');
  await page.waitFor(() => (document.querySelector<HTMLImageElement>('.MessageFiles-file img')?.naturalWidth ?? 0) > 0);
  await wholeAnswer(page);
  // Nobody waits for the Local Runner, which reads the whole film.
  const told = 'Video attachment probe finished (stored=false, reason=already_probed)';
  await until('The Local Runner has looked into the film', () => application.log().includes(told));
});

test('what a run kept of pages, desktops and programs can be looked at', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  const drawn = (count: number) =>
    page.waitFor(
      wanted =>
        [...document.querySelectorAll<HTMLImageElement>('.SmallPicture > img')].filter(one => one.naturalWidth > 0)
          .length === wanted,
      count,
    );
  await signIn(page, desk.core.people.user);
  await say(page, '/screenshots');
  await wholeAnswer(page);
  await page.waitForText('Oak Street 4, second floor');
  await drawn(1);
  await page.evaluate(() => {
    for (const step of document.querySelectorAll<HTMLElement>('button.Work-line')) step.click();
  });
  await drawn(4);
  await say(page, '/binary');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'Look into sprinkler' });
  await page.waitForText('sprinkler.arm64');
  await page.waitForText('/usr/lib/libSystem.B.dylib');

  await page.evaluate(() => location.reload());
  await page.waitFor(() => document.readyState === 'complete');
  await isIn(page);
  await page.waitForText('Oak Street 4, second floor');
  await drawn(1);
});

test('a document of a strictly local chat is read on this computer, and nothing of it goes up', async () => {
  await using desk = await setUpDesk();
  const lease = join(desk.folder, 'home', 'Lease.txt');
  mkdirSync(join(desk.folder, 'home'), { recursive: true });
  writeFileSync(lease, 'The rent is due on the third.');
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/local Taxes');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'New chat' });
  await page.click({ role: 'button', name: '/local Taxes' });
  await page.waitForText('The documents of this chat stay on this computer.');
  await electron.answerOpenDialog([lease]);
  await page.click({ role: 'button', name: 'Add' });
  await page.click({ role: 'menuitem', name: 'Files…' });
  await page.click('button.FileChip-words');
  await page.waitForText('The rent is due on the third.');
  await page.type('deposit', { role: 'searchbox', name: 'Search in this document' });
  await page.waitForText('Nothing found');
  const receipt = join(desk.folder, 'home', 'Receipt.txt');
  writeFileSync(receipt, 'Paid.');
  await electron.fillClipboard({ 'text/plain': receipt });
  // Sent before the second one is known to the service.
  desk.core.steer(attachmentRoutes.registerDeviceLocal, { delayMs: 1_000 });
  await page.click('textarea');
  await page.press('Control+V');
  await say(page, 'When is the rent due?');
  await wholeAnswer(page);
  await page.waitForText('5 B, stays here');
  const { deviceLocalAttachments } = JSON.parse(desk.core.requests(runRoutes.create).at(-1)!.text);
  assert.deepEqual(
    deviceLocalAttachments.map(({ refId }: { refId: string }) => refId.startsWith('device_local_ref_')),
    [true, true],
  );
  assert.ok(!desk.core.requests().some(({ text }) => text.includes('Lease') || text.includes('third')));
});

test('a document that no computer of the person reads goes to the cloud only with their word, which they take back', async () => {
  await using desk = await setUpDesk();
  const folder = join(desk.folder, 'home');
  mkdirSync(folder, { recursive: true });
  const files = ['Lease.pdf', 'Plan.pdf', 'Costs.docx'].map(name => join(folder, name));
  for (const file of files) writeFileSync(file, randomBytes(2_000));
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await addFiles(page, files);
  await say(page, '/parse');
  /** Whose card takes an answer. */
  const answer = async (question: string, name: string) => {
    await page.waitFor(wanted => {
      const isReady = document.querySelector('.AskChoices > :first-child:not([aria-disabled])') !== null;
      return isReady && document.querySelector('.Ask h2')?.textContent === wanted;
    }, question);
    await page.click({ role: 'button', name });
  };
  await answer('May “Lease.pdf” be read in the cloud?', 'All of this kind in this chat');
  await answer('May “Costs.docx” be read in the cloud?', 'Not in the cloud');
  await page.waitForText('Plan.pdf: read in the cloud');
  await page.waitForText('PDF documents of this chat may be read in the cloud.');
  await page.click({ role: 'button', name: 'Ask me again' });
  await page.waitFor(() => !document.body.textContent!.includes('Not read in the cloud'));
  await page.click({ role: 'button', name: 'Withdraw' });
  await page.waitFor(() => !document.body.textContent!.includes('may be read in the cloud'));
});

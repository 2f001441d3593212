import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { addFiles, isIn, say, signIn, wholeAnswer } from './testing/person.ts';

const ANSWERS = ['tools', 'document', 'picture', 'sound', 'components table', 'research', 'connector', 'failure'];

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR4nGNk+M/AwMDAxAADDAwMDAAAD/4BA/uQNqUAAAAASUVORK5CYII=',
  'base64',
);

/** All that a conversation says, from its end to its beginning: only what is near the place in sight is drawn. */
async function readThrough(page: Page): Promise<string> {
  const seen = new Set<string>();
  for (let isAtTop = false; !isAtTop; ) {
    const { texts, top } = await page.evaluate(async () => {
      const scroller = document.querySelector('.Transcript-scroller')!;
      const texts = [...document.querySelectorAll('.Transcript-scroller article')].map(
        article => article.textContent ?? '',
      );
      const { scrollTop: top } = scroller;
      scroller.scrollTo(0, top - scroller.clientHeight / 2);
      await new Promise(resolve => setTimeout(resolve, 100));
      return { texts, top };
    });
    for (const text of texts) seen.add(text.replace(/\s+/g, ' '));
    isAtTop = top === 0;
  }
  return [...seen].join('\n');
}

/** The newest answer's last words: what was said on the way goes behind its steps later. */
async function lastWords(page: Page): Promise<string> {
  await wholeAnswer(page);
  return page.evaluate(
    () => [...document.querySelectorAll('.Transcript-scroller .Markdown')].at(-1)?.textContent ?? '',
  );
}

test('one conversation takes every kind of file and answer, and says the same after a restart', async () => {
  await using desk = await setUpDesk();
  const folder = join(desk.folder, 'mine');
  mkdirSync(folder);
  const files = ['Plan.pdf', 'Costs.csv', 'notes.md', 'Letter.docx', 'Kitchen.png'].map(name => join(folder, name));
  for (const file of files) writeFileSync(file, file.endsWith('.png') ? PICTURE : `What stands in ${file}`);
  const replies: string[] = [];
  {
    await using application = await desk.start();
    const { page } = application;
    await signIn(page, desk.core.people.user);
    await addFiles(page, files);
    await page.waitForText('Kitchen.png');
    await say(page, 'What are these?');
    replies.push(await lastWords(page));
    for (const name of ANSWERS) {
      await say(page, `/${name}`);
      await page.waitFor(
        asked => document.querySelector('.Transcript-scroller')?.textContent?.includes(asked),
        `/${name}`,
      );
      replies.push(await lastWords(page));
    }
  }
  await using application = await desk.start();
  const { page } = application;
  await isIn(page);
  await wholeAnswer(page);
  const all = await readThrough(page);
  for (const file of files) assert.ok(all.includes(file.slice(folder.length + 1)), file);
  for (const name of ANSWERS) assert.ok(all.includes(`/${name}`), name);
  for (const reply of replies) assert.ok(reply && all.includes(reply.replace(/\s+/g, ' ').trim().slice(0, 40)), reply);
  assert.match(all, /Steps/, 'what it did can be looked up');
});

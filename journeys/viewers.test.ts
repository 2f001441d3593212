import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../shared/testing/until.ts';
import { colourFilm } from '../stand-ins/core/runs/filmScript.ts';
import { hillsPng } from '../stand-ins/core/runs/pictureScript.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { addFiles, openResult, say, signIn, signOut, wholeAnswer } from './testing/person.ts';

const sizeOf = (selector: string) => {
  const image = document.querySelector<HTMLImageElement>(selector);
  return image?.complete && image.naturalWidth > 0 ? Math.round(image.getBoundingClientRect().width) : 0;
};

test('a picture is looked at beside the chat, and nothing of it stays after the sign-out', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/picture');
  // It opens by itself.
  const picture = await application.pageAt('vesk-image:');
  const fitted = await picture.waitFor(sizeOf, 'img');
  assert.ok(fitted < 1_200, 'it fits its place');
  await page.waitForText('1200 × 800');
  await electron.answerMenu('Actual size');
  await page.click(button('Fit'));
  const isWide = (width: number) => document.querySelector('img')?.getBoundingClientRect().width === width;
  await picture.waitFor(isWide, 1_200);
  await page.click({ role: 'button', name: 'Zoom in' });
  await page.waitForText('125 %');
  await picture.waitFor(isWide, 1_500);
  await signOut(page);
  await assert.rejects(picture.evaluate(() => document.title));
});

test('a melody that was made is played and sought in beside the chat', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/sound');
  await wholeAnswer(page);
  await openResult(page);
  const player = await application.pageAt('vesk-media:');
  await player.waitFor(() => document.querySelector('audio')?.duration === 6.4);
  await page.waitFor(() => document.querySelector('.PictureFrame-behind')?.textContent?.includes('plays on'));
  const { x, y, width } = await page.evaluate(() => {
    const place = document.querySelector('.PictureFrame .ViewPlace')!.getBoundingClientRect();
    return { x: place.x, y: place.y + place.height / 2, width: place.width };
  });
  const isPlayingFrom = (seconds: number) => {
    const sound = document.querySelector('audio')!;
    return !sound.paused && sound.currentTime > seconds;
  };
  await electron.clickWindow({ x: x + 38, y });
  await player.waitFor(isPlayingFrom, 0);
  // On the line of time, near its end.
  await electron.clickWindow({ x: x + width * 0.75, y });
  await player.waitFor(isPlayingFrom, 4);
  await page.click({ role: 'button', name: 'Close “A short melody”' });
  await page.waitFor(() => !document.querySelector('.PictureFrame'));
  await assert.rejects(player.evaluate(() => document.title));
});

test('pictures that came with a message, or stand in its words, open beside it', async () => {
  await using desk = await setUpDesk();
  const file = join(desk.folder, 'Hills.png');
  writeFileSync(file, hillsPng(300, 200));
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await addFiles(page, [file]);
  await page.waitForText('Hills.png');
  await say(page, 'Where is this? ![dot](data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=)');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'View “Hills.png”' });
  const picture = await application.pageAt('vesk-image:');
  assert.equal(await picture.waitFor(sizeOf, 'img'), 300);
  await page.waitForText('300 × 200');
  await page.evaluate(() => {
    document.documentElement.id = 'before';
    location.reload();
  });
  await page.waitFor(() => document.querySelector('html:not(#before) .PictureFrame small') !== null);
  await page.waitForText('300 × 200');
  // One whose bytes stand in the words themselves.
  await page.click('button.Markdown-picture');
  await page.waitForText('1 × 1');
});

const button = (name: string) => ({ role: 'button', name });
const isFilm = () => {
  const film = document.querySelector('video');
  return film?.duration === 3 && film.videoWidth === 32;
};

/** There is one player, and what it showed before has a page no more. */
const isGone = (player: Page) =>
  until('The player’s page is gone', () => player.evaluate(() => false).catch(() => true));

test('a film that was made, and one that came with a message, are played beside the chat', async () => {
  await using desk = await setUpDesk();
  const file = join(desk.folder, 'Walk.webm');
  writeFileSync(file, colourFilm);
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/film');
  await wholeAnswer(page);
  await openResult(page);
  const made = await application.pageAt('vesk-media:');
  await made.waitFor(isFilm);
  await made.evaluate(() => {
    document.querySelector('video')!.currentTime = 2;
  });
  await made.waitFor(() => {
    const film = document.querySelector('video')!;
    return !film.seeking && film.currentTime === 2 && film.readyState > 1;
  });
  // With the keys alone.
  await page.evaluate(() => document.querySelector<HTMLElement>('.PictureFrame-enter')?.click());
  await made.press('Tab');
  await made.press(' ');
  await made.waitFor(() => document.querySelector('video')?.ended === true);
  await page.click(button('Next one'));
  await isGone(made);
  const music = await application.pageAt('vesk-media:');
  await music.waitFor(() => document.querySelector('audio')?.duration === 6.4);

  await addFiles(page, [file]);
  await page.waitForText('Walk.webm');
  await say(page, 'Where is this?');
  await wholeAnswer(page);
  await page.click(button('Play “Walk.webm”'));
  await isGone(music);
  const brought = await application.pageAt('vesk-media:');
  await brought.waitFor(isFilm);
  await signOut(page);
  await assert.rejects(brought.evaluate(() => document.title));
});

function minuteOfSilence(): Buffer {
  const perSecond = 48_000;
  const sound = Buffer.alloc(44 + 60 * perSecond, 128);
  sound.write('RIFF    WAVEfmt ', 0, 'latin1');
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.writeUInt32LE(16, 16);
  sound.writeUInt32LE(0x0001_0001, 20);
  sound.writeUInt32LE(perSecond, 24);
  sound.writeUInt32LE(perSecond, 28);
  sound.writeUInt32LE(0x0008_0001, 32);
  sound.write('data', 36, 'latin1');
  sound.writeUInt32LE(60 * perSecond, 40);
  return sound;
}

test('the pictures and films of a project open in the viewers, and close when the person goes on', async () => {
  await using desk = await setUpDesk();
  const folder = join(desk.folder, 'trip');
  mkdirSync(folder);
  writeFileSync(join(folder, 'hills.png'), hillsPng(300, 200));
  writeFileSync(join(folder, 'page.png'), '<!doctype html><script>');
  writeFileSync(join(folder, 'sea.wav'), minuteOfSilence());
  writeFileSync(join(folder, 'walk.webm'), colourFilm);
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await page.click(button('Projects'));
  await electron.answerOpenDialog([folder]);
  await page.click(button('Add a folder…'));
  await page.click('.ProjectsPage .Row-press');
  await page.waitForText('The rules of this project are in its folder');
  await page.click(button('Files'));
  const open = (at: number) => page.click(`.FilesView-list li:nth-child(${at}) > button`);
  await open(1);
  const picture = await application.pageAt('vesk-image:');
  assert.equal(await picture.waitFor(sizeOf, 'img'), 300);
  await page.click(button('trip'));
  await open(2);
  await page.waitForText('This isn’t a picture but a page');
  await page.click(button('trip'));
  // It is too long to be fetched at once.
  await open(3);
  const sea = await application.pageAt('vesk-media:');
  await sea.waitFor(() => document.querySelector('audio')?.duration === 60);
  await sea.evaluate(() => {
    document.querySelector('audio')!.currentTime = 50;
  });
  await sea.waitFor(() => {
    const sound = document.querySelector('audio')!;
    return !sound.seeking && sound.currentTime === 50 && sound.readyState > 1;
  });
  await page.click(button('trip'));
  await isGone(sea);
  await open(4);
  const film = await application.pageAt('vesk-media:');
  await film.waitFor(isFilm);
  await page.click(button('trip'));
  await isGone(film);
});

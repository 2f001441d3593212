import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { decide, isIn, openBrowser, say, signIn, wholeAnswer } from './testing/person.ts';

test('a person lets VeskBrell work beyond this window, and looks at what it does there', async t => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);

  await t.test('in their own browser, once its extension is connected', async () => {
    await page.click('nav button[aria-haspopup="menu"]');
    await page.click({ role: 'menuitem', name: 'Settings' });
    await page.click({ role: 'button', name: 'Browser' });
    await page.click({ role: 'button', name: 'Get a code' });
    await page.waitForText('Chrome on the laptop');
    await page.press('Escape');
    await say(page, '/website');
    await page.waitForText('Working on museum.example in your browser');
    await wholeAnswer(page);
    await page.waitForText('May use museum.example in your browser');
    // It is also there for who comes back to the chat.
    await page.evaluate(() => location.reload());
    await page.waitFor(() => document.readyState === 'complete');
    await isIn(page);
    await page.waitForText('May use museum.example in your browser');
  });

  await t.test('through their camera, once they allow it', async () => {
    await say(page, '/camera');
    await page.waitForText('Let VeskBrell use the camera?');
    await decide(page, 'Allow once');
    await page.waitForText('The leaves are dry');
  });

  await t.test('in the cloud, from the step of the answer', async () => {
    const tabShown = (title: string) =>
      page.waitFor(wanted => document.querySelector('.Remote-tabs [aria-pressed=true]')?.textContent === wanted, title);
    await say(page, '/login');
    await page.click({ role: 'button', name: 'Uses a browser in the cloud' });
    await page.click({ role: 'button', name: 'Watch the browser' });
    await page.waitForText('Looks for the opening hours');
    await page.click('.Remote-picture');
    await page.waitForText('You’re in control');
    await tabShown('Tickets');
    await page.click({ role: 'button', name: 'Hand back' });
    await page.waitForText('Looks for the opening hours');
    await page.click('.Remote-picture');
    await page.waitForText('Downloaded tickets.txt');
    const path = join(desk.folder, 'tickets.txt');
    await electron.answerSaveDialog(path);
    await page.click({ role: 'button', name: 'Save…' });
    await page.waitForText('Saved as');
    assert.match(readFileSync(path, 'utf8'), /tickets/);
    await page.click({ role: 'button', name: 'Back' });
    await tabShown('City Museum');
  });
});

test('a person uses the browser of another computer', async () => {
  await using desk = await setUpDesk();
  const site = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    response.end(`<title>Garden</title><body style="margin:0"><button style="width:100vw;height:100vh"
      onclick="document.title = 'Watered'">Water</button>`);
  });
  await new Promise<void>(resolve => site.listen(0, '127.0.0.1', resolve));
  const sites = { 'garden.example.com': (site.address() as AddressInfo).port };
  try {
    await using there = await desk.start({ sites });
    await signIn(there.page, desk.core.people.user);
    await openBrowser(there, 'http://garden.example.com/');

    await using here = await desk.start({ folder: join(desk.folder, 'laptop') });
    const { page } = here;
    await signIn(page, desk.core.people.user);
    await openBrowser(here);
    await page.click('.RemoteChoice button:nth-child(2)');
    await page.waitForText('Garden');
    await page.click('.Remote-picture');
    await page.waitForText('Watered');
  } finally {
    site.close();
    site.closeAllConnections();
  }
});

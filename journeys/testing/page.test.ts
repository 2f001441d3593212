import assert from 'node:assert/strict';
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { launch } from './launch.ts';
import { smallApplication } from './smallApplication.ts';

const page = `<!doctype html><meta charset="utf-8"><title>Form</title>
  <div style="height: 2000px">Far above</div>
  <label>Name <input id="name"></label>
  <button onclick="done.textContent = 'Hello ' + document.getElementById('name').value">Greet</button>
  <input type="file" id="file" onchange="done.textContent = bridge.pathOf(this.files[0])">
  <a href="https://example.test/a">A link</a>
  <p id="done"></p>`;

test('a test sees and does what a person could, and the application hears it first', async () => {
  const main = smallApplication({
    'page.html': page,
    'preload.js': `
      const { contextBridge, webUtils } = require('electron');
      contextBridge.exposeInMainWorld('bridge', { pathOf: file => webUtils.getPathForFile(file) || 'no path' });`,
    'main.mjs': `
      import { app, BrowserWindow, clipboard, Menu } from 'electron';
      app.whenReady().then(() => {
        const preload = import.meta.dirname + '/preload.js';
        const { webContents } = new BrowserWindow({ width: 500, height: 400, webPreferences: { preload } });
        webContents.on('before-input-event', (event, { type, key, control }) => {
          if (type === 'keyDown' && key === 'x' && !control) event.preventDefault();
        });
        webContents.on('context-menu', (event, { linkURL, isEditable, selectionText }) => {
          console.log(JSON.stringify([linkURL, isEditable, selectionText]));
          if (isEditable) webContents.copy();
        });
        const click = async () => console.log('copied ' + await clipboard.readText());
        Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: 'Tell', accelerator: 'Control+K', click }]));
        webContents.loadFile(import.meta.dirname + '/page.html');
      });`,
  });
  await using app = await launch({ main });
  const name = { role: 'textbox', name: 'Name' };

  await app.page.type('Maxx 小雨', name);
  await app.page.click({ role: 'button', name: 'Greet' });
  await app.page.waitForText('Hello Ma 小雨');

  await app.page.click(name);
  await app.page.press('Control+a');
  await app.page.click(name, { button: 'right' });
  await app.waitForOutput('["",true,"Ma 小雨"]');
  await app.page.press('Control+k');
  await app.waitForOutput('copied Ma 小雨');
  await app.page.click('a', { button: 'right' });
  await app.waitForOutput('["https://example.test/a",false');

  const file = join(app.folder, 'given.txt');
  writeFileSync(file, 'content');
  chmodSync(file, 0o644);
  await app.page.chooseFiles('#file', [file]);
  await app.page.waitForText(file);
  assert.equal(
    await app.page.evaluate(() => (window as unknown as Bridge).bridge.pathOf(new File(['x'], 'x'))),
    'no path',
  );

  const picture = await app.page.screenshot();
  assert.deepEqual([picture.readUInt32BE(16), picture.readUInt32BE(20)], [500, 400]);
  await assert.rejects(
    app.page.evaluate(() => Promise.reject(new Error('in the page'))),
    /in the page/,
  );
});

interface Bridge {
  bridge: { pathOf(file: File): string };
}

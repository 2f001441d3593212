// Runs an application on the stand-in:
//   node run.mjs [--headless] [--mac-desktop] [--secure-site=HOST=PORT] [--user-data-dir=…] [browser switch…] [--require SCRIPT] FOLDER_OR_SCRIPT [argument…]
// From --require on it is the command line of Electron's own program.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { createRequire, registerHooks } from 'node:module';
import { dirname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { startEarly } from './earlyStart.ts';
import { start } from './session/settings.ts';

const own = process.argv.slice(2);
const electronAt = own.findIndex(argument => argument === '--require' || !argument.startsWith('--'));
const ofElectron = own.slice(electronAt);
const required = ofElectron[0] === '--require' ? ofElectron[1] : undefined;
const given = ofElectron[required ? 2 : 0];
if (!given) throw new Error('Which application? Give its folder or its main script.');
const place = resolve(given);
let userData: string | undefined;
for (const option of own.slice(0, electronAt)) {
  if (option === '--headless') start.headless = true;
  else if (option === '--mac-desktop') start.playsMac = true;
  else if (option.startsWith('--secure-site=')) readSecureSite(option);
  else if (option.startsWith('--user-data-dir=')) userData = resolve(option.slice(option.indexOf('=') + 1));
  else start.browserSwitches.push(option);
}

/** `--secure-site=renderer.example.com=4000` */
function readSecureSite(option: string) {
  const [, host = '', port = ''] = option.split('=');
  start.secureSites.set(`https://${host}`, `http://127.0.0.1:${port}`);
}

function folderOf(file: string): string {
  for (let folder = dirname(file); ; folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder;
    if (folder === dirname(folder)) return dirname(file);
  }
}

const isFolder = statSync(place).isDirectory();
start.appPath = isFolder ? place : folderOf(place);
const script = isFolder ? join(place, JSON.parse(readFileSync(join(place, 'package.json'), 'utf8')).main) : place;

const electron = import.meta.resolve('./index.ts');
registerHooks({
  resolve: (name, context, next) =>
    name === 'electron' || name === 'electron/main' ? { url: electron, shortCircuit: true } : next(name, context),
});
process.argv = [process.execPath, ...ofElectron];
Object.defineProperties(process, {
  type: { value: 'browser' },
  defaultApp: { value: true },
  // Where the application finds its companion, as in a release.
  resourcesPath: {
    value: start.playsMac ? join(import.meta.dirname, '../companion') : join(start.appPath, 'resources'),
  },
});

if (userData) startEarly(userData);
const { app } = await import('./app.ts');
if (userData) app.setPath('userData', userData);
if (start.browserSwitches.some(one => one.includes('MAP '))) {
  const { playNames } = await import('./playedNames.cjs');
  playNames(start.browserSwitches);
}
if (start.playsMac) {
  const { playMac } = await import('./playedMac.ts');
  await playMac();
}
// A script that comes before the application may have a control of its own.
if (process.send && !required) {
  const { serveControl } = await import('./controlClient.ts');
  const { control } = await import('./control.ts');
  const { pageControl } = await import('./pageControl.ts');
  const { macControl } = await import('./macControl.ts');
  serveControl({ ...control, ...pageControl, ...macControl });
  // Its test was killed: nobody would ever close this application or its browser.
  process.once('disconnect', () => process.kill(process.pid, 'SIGTERM'));
}
if (required) createRequire(import.meta.url)(resolve(required));
await import(pathToFileURL(script).href);
app.begin();

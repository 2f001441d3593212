// Runs an application on the stand-in:  node run.ts [--headless] FOLDER_OR_SCRIPT [argument…]
import { existsSync, readFileSync, statSync } from 'node:fs';
import { enableCompileCache, registerHooks } from 'node:module';
import { dirname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { start } from './settings.ts';

// Nothing else is loaded yet: half of the start would be translating our own modules.
enableCompileCache(join(import.meta.dirname, '../../node_modules/.cache/compiled'));

const own = process.argv.slice(2);
const mainAt = own.findIndex(argument => !argument.startsWith('--'));
const given = own[mainAt];
if (!given) throw new Error('Which application? Give its folder or its main script.');
const place = resolve(given);
let userData: string | undefined;
for (const option of own.slice(0, mainAt)) {
  if (option === '--headless') start.headless = true;
  else if (option.startsWith('--again=')) start.again = resolve(option.slice(option.indexOf('=') + 1));
  else if (option.startsWith('--user-data-dir=')) userData = resolve(option.slice(option.indexOf('=') + 1));
  else start.browserSwitches.push(option);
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
process.argv = [process.execPath, place, ...own.slice(mainAt + 1)];
Object.defineProperties(process, {
  type: { value: 'browser' },
  defaultApp: { value: true },
  resourcesPath: { value: join(start.appPath, 'resources') },
});

const { app } = await import('./app.ts');
if (userData) app.setPath('userData', userData);
if (process.send) {
  const { serveControl } = await import('./controlClient.ts');
  const { control } = await import('./control.ts');
  const { pageControl } = await import('./pageControl.ts');
  serveControl({ ...control, ...pageControl });
}
await import(pathToFileURL(script).href);
app.begin();

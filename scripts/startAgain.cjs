// Loaded before the application, also by Electron's own program.
const { writeFileSync } = require('node:fs');
const { app, shell } = require('electron');
const { playNames } = require('../stand-ins/electron/playedNames.cjs');

// A new start that the application asks for is left to the command that runs it: the local Core belongs to that command
// and would be gone for any other process.
const note = process.env.START_AGAIN;
app.relaunch = options => writeFileSync(note, JSON.stringify(options?.args ?? process.argv.slice(1)));

// The sites of this computer have names that only the browser was told.
playNames(process.argv);

// The person's own browser knows them neither.
const sites = Object.entries(JSON.parse(process.env.SITES_AT ?? '{}'));
const { openExternal } = shell;
shell.openExternal = (url, ...more) => {
  const [named, reached] = sites.find(([site]) => url.startsWith(site)) ?? ['', ''];
  return openExternal(url.replace(named, reached), ...more);
};

// Loaded before the application, also by Electron's own program. A new start that the application asks for is left to
// the command that runs it: the local Core belongs to that command and would be gone for any other process.
const { writeFileSync } = require('node:fs');
const { app } = require('electron');

const note = process.env.START_AGAIN;
app.relaunch = options => writeFileSync(note, JSON.stringify(options?.args ?? process.argv.slice(1)));

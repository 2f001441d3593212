import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const programs = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];
const macPrograms = [
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
];

/** The installed Chromium, or null. `CHROMIUM_PATH` names another one. */
export function findChromium(env: NodeJS.ProcessEnv = process.env, platform = process.platform): string | null {
  if (env.CHROMIUM_PATH) return existsSync(env.CHROMIUM_PATH) ? env.CHROMIUM_PATH : null;
  const onPath = (env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap(folder => programs.map(name => join(folder, platform === 'win32' ? `${name}.exe` : name)));
  return [...(platform === 'darwin' ? macPrograms : []), ...onPath].find(file => existsSync(file)) ?? null;
}

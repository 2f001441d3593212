import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const programs = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

/** Where installers leave it on systems that do not put it on the path. */
function installedPlaces(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    return ['Chromium', 'Google Chrome'].map(name => `/Applications/${name}.app/Contents/MacOS/${name}`);
  }
  if (platform !== 'win32') return [];
  const folders = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter(folder => folder !== undefined);
  return folders.flatMap(folder =>
    ['Chromium', 'Google/Chrome'].map(name => join(folder, name, 'Application', 'chrome.exe')),
  );
}

/** The installed Chromium, or null. `CHROMIUM_PATH` names another one. */
export function findChromium(env: NodeJS.ProcessEnv = process.env, platform = process.platform): string | null {
  if (env.CHROMIUM_PATH) return existsSync(env.CHROMIUM_PATH) ? env.CHROMIUM_PATH : null;
  const onPath = (env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap(folder => programs.map(name => join(folder, platform === 'win32' ? `${name}.exe` : name)));
  return [...installedPlaces(env, platform), ...onPath].find(file => existsSync(file)) ?? null;
}

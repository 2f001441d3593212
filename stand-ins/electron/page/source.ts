import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { start } from '../session/settings.ts';
import { type PreloadFacts, preloadWorld } from './preloadWorld.ts';
import { structuredText } from './structuredText.ts';
import { worldLink } from './worldLink.ts';

export const WORLD = 'preload';
/** Known once there is a window. */
export const screenFacts = { scale: 1 };
const SHOWS_SOMETHING = 'exposeInMainWorld';

export interface PreloadScript {
  /** The text of the preload script itself. */
  script: string;
  facts: PreloadFacts;
  /** Known to both halves of the page and to nobody else. */
  secret: string;
  inSubFrames: boolean;
}

export function readPreload(preferences: Electron.WebPreferences): PreloadScript | null {
  const { preload, additionalArguments = [], nodeIntegrationInSubFrames = false } = preferences;
  if (!preload) return null;
  const secret = randomUUID().replaceAll('-', '');
  return {
    script: readFileSync(preload, 'utf8'),
    secret,
    inSubFrames: nodeIntegrationInSubFrames,
    facts: {
      argv: [process.execPath, '--type=renderer', ...additionalArguments],
      platform: start.playsMac ? 'darwin' : process.platform,
      arch: process.arch,
      send: `send${secret}`,
      receive: `receive${secret}`,
      scale: 1,
    },
  };
}

const onlyIn = (inSubFrames: boolean, statements: string) =>
  inSubFrames ? `{${statements}}` : `if (window === window.top) {${statements}}`;

/** A page whose preload script shows it nothing gets nothing that it could find. */
export const hasPageHalf = ({ script }: PreloadScript) => script.includes(SHOWS_SOMETHING);

export const pageHalf = ({ secret, inSubFrames }: PreloadScript) =>
  onlyIn(inSubFrames, `(${worldLink})(${JSON.stringify(secret)}, 'page')`);

export function preloadHalf(preload: PreloadScript): string {
  const { script, facts, secret, inSubFrames } = preload;
  const link = hasPageHalf(preload) ? `(${worldLink})(${JSON.stringify(secret)}, 'preload')` : 'null';
  return onlyIn(
    inSubFrames,
    `(${preloadWorld})(${JSON.stringify({ ...facts, ...screenFacts })}, (${structuredText})(), ${link}, window === window.top)(
      function (require, process, exports, module) {${script}
      });`,
  );
}

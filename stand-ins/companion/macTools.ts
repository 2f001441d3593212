/** The command line tools of macOS that the application calls, on the played desktop. */
import { INSTALLED } from './desktop/apps.ts';
import type { PlayedDesktop } from './desktop/desktop.ts';
import { BANNER } from './desktop/desktop.ts';
import { placedRect } from './desktop/parts.ts';

export interface ToolAnswer {
  code: number;
  stdout: string;
}

/** Programs by the path at which macOS has them. */
export const MAC_TOOLS: Readonly<Record<string, (desktop: PlayedDesktop, args: readonly string[]) => ToolAnswer>> = {
  '/usr/bin/open': (desktop, [, app = '']) => ({ code: desktop.openApp(app) ? 0 : 1, stdout: '' }),

  '/usr/bin/mdfind': (_, args) => {
    const query = args.at(-1) ?? '';
    const wanted = [...query.matchAll(/== '((?:\\.|[^'\\])*)'/g)].map(([, value]) =>
      value!.replace(/\\(.)/g, '$1').toLowerCase(),
    );
    const paths = INSTALLED.filter(({ bundleId, name }) =>
      [bundleId, name, `${name}.app`].some(one => wanted.includes(one.toLowerCase())),
    ).map(({ path }) => path);
    return { code: 0, stdout: paths.map(path => `${path}\0`).join('') };
  },

  '/usr/bin/plutil': (_, args) => {
    const app = INSTALLED.find(({ path }) => args.at(-1) === `${path}/Contents/Info.plist`);
    return app ? { code: 0, stdout: `${app.bundleId}\n` } : { code: 1, stdout: '' };
  },

  '/usr/bin/mdls': (_, args) => {
    const app = INSTALLED.find(({ path }) => args.at(-1) === path);
    return { code: 0, stdout: app?.name ?? '(null)' };
  },

  // Only what reads the places of secret fields and banners; other scripts have their own peers.
  '/usr/bin/osascript': (desktop, args) => {
    if (!args.some(text => text.includes('AXSecureTextField'))) return { code: 1, stdout: '' };
    if (!desktop.permissions.accessibility) return { code: 1, stdout: '' };
    const secure = (desktop.front?.windows ?? []).flatMap(window =>
      window.elements.filter(({ role }) => role === 'AXSecureTextField').map(one => placedRect(window, one)),
    );
    const listed = (rects: { x: number; y: number; width: number; height: number }[]) =>
      rects.map(({ x, y, width, height }) => [x, y, width, height]);
    const banners = desktop.notification ? [BANNER] : [];
    return { code: 0, stdout: JSON.stringify({ secure: listed(secure), banners: listed(banners) }) };
  },
};

/** Apps of macOS, as its own tools find, describe and open them. */
import { access } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { ToolOptions, ToolResult } from '../../shared/platform/toolRunner.ts';
import { type DesktopAppCandidate, DesktopControlError } from '../companion/desktopControlError.ts';

const OPEN_TIMEOUT_MS = 15_000;
const MAX_DESCRIBED = 20;
/** The index of files may be switched off. */
export const APP_FOLDERS = [
  '/System/Applications',
  '/System/Applications/Utilities',
  '/System/Library/CoreServices',
  '/Applications',
  '/Applications/Utilities',
];

export type AppQuery = { bundleId: string } | { name: string };

export interface InstalledAppsOptions {
  platform: string;
  /** Null when nobody knows it. */
  home: string | null;
  runTool(program: string, args: readonly string[], options?: ToolOptions): Promise<ToolResult>;
  exists?(path: string): Promise<boolean>;
}

/** A value between quotes of a query neither ends them nor stands for others. */
const literal = (text: string) => text.replace(/[\\'*?]/g, '\\$&');
const withoutApp = (name: string) => name.replace(/\.app$/i, '');
const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

export function createInstalledApps({ platform, home, runTool, exists = isThere }: InstalledAppsOptions) {
  const textOf = async (program: string, args: string[]) => {
    const { code, stdout } = await runTool(program, args);
    return code === 0 ? stdout : '';
  };
  const search = async (query: string) =>
    (await textOf('/usr/bin/mdfind', ['-0', query])).split('\0').filter(path => path.endsWith('.app'));

  async function pathsOf(query: AppQuery): Promise<string[]> {
    if ('bundleId' in query) return search(`kMDItemCFBundleIdentifier == '${literal(query.bundleId)}'`);
    const name = withoutApp(query.name.trim());
    if (name === '' || name.includes('/')) return [];
    const quoted = literal(name);
    const found = await search(
      `kMDItemContentType == 'com.apple.application-bundle' && ` +
        `(kMDItemDisplayName == '${quoted}'cd || kMDItemFSName == '${quoted}.app'cd)`,
    );
    for (const folder of [...APP_FOLDERS, ...(home ? [join(home, 'Applications')] : [])]) {
      const path = join(folder, `${name}.app`);
      if (await exists(path)) found.push(path);
    }
    return found;
  }

  async function describeApp(path: string): Promise<DesktopAppCandidate | null> {
    const plist = join(path, 'Contents/Info.plist');
    const [id, shown] = await Promise.all([
      textOf('/usr/bin/plutil', ['-extract', 'CFBundleIdentifier', 'raw', '-o', '-', plist]),
      textOf('/usr/bin/mdls', ['-raw', '-name', 'kMDItemDisplayName', path]),
    ]);
    const bundleId = id.trim();
    if (bundleId === '') return null;
    const name = withoutApp(shown.replaceAll('\0', '').trim());
    return {
      bundleId,
      name: name === '' || name === '(null)' ? withoutApp(basename(path)) : name,
      path: home && path.startsWith(`${home}/`) ? `~${path.slice(home.length)}` : path,
    };
  }

  return {
    /** Empty where nothing was found, and on other systems. */
    async appCandidates(query: AppQuery): Promise<DesktopAppCandidate[]> {
      if (platform !== 'darwin') return [];
      const paths = [...new Set(await pathsOf(query))].slice(0, MAX_DESCRIBED);
      return (await Promise.all(paths.map(describeApp))).filter(app => app !== null);
    },

    /** Whether the app came to the front is for others to look at. */
    async openApp({ appName, bundleId }: { appName: string; bundleId?: string | null }): Promise<void> {
      if (platform !== 'darwin') {
        throw new DesktopControlError('desktop_open_app_unsupported', 'Opening apps is only available on macOS.');
      }
      const args = bundleId ? ['-b', bundleId] : ['-a', appName];
      const { code } = await runTool('/usr/bin/open', args, { timeoutMs: OPEN_TIMEOUT_MS });
      if (code !== 0) throw new DesktopControlError('desktop_open_app_failed', 'The app could not be opened.');
    },
  };
}

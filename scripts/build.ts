// npm run build: the main process, its contract file, the bridge scripts and the pages, into `dist`.
import { readdirSync, statSync } from 'node:fs';
import { appendFile, copyFile, readFile, rename, rm } from 'node:fs/promises';
import { builtinModules } from 'node:module';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build, type InlineConfig, type Rolldown } from 'vite';

const ENTRY = '.entry.ts';
/** Updates deliver the pages under the same rule, and refuse a file of these kinds. */
const REFUSED_PAGE_FILES = /\.(?:mjs|gif|map)$/i;
const platform = ['electron', /^electron\//, /^node:/, ...builtinModules];

/** Whose updates the built application takes, and from where. Without both it takes none. */
const updates = {
  publicKey: process.env['VESKBRELL_UPDATE_PUBLIC_KEY'] ?? '',
  source: process.env['VESKBRELL_UPDATE_SOURCE'] ?? '',
};

const root = join(import.meta.dirname, '..');
const dist = join(root, 'dist');

/** Builds what `npm start` runs. An application that runs from there must never find it half built. */
export async function buildDist(): Promise<void> {
  const fresh = join(root, 'node_modules', '.cache', `build-${process.pid}`);
  const old = `${fresh}-old`;
  await buildApplication(fresh);
  for (let triesLeft = 5; triesLeft > 0; triesLeft--) {
    await rename(dist, old).catch(() => {});
    try {
      await rename(fresh, dist);
      break;
    } catch (error) {
      // Another build has put its own there in the meantime, or Windows keeps the folder for whoever runs from it.
      if (triesLeft === 1)
        throw new Error('dist could not be replaced. Close the application that runs from it.', { cause: error });
      await pause(200);
    } finally {
      await rm(old, { recursive: true, force: true });
    }
  }
}

/** Fills a new folder with `main`, what it loads when it needs it, `window-bridge`, `renderer` and `terminal-view`. */
export async function buildApplication(out: string): Promise<void> {
  const common: InlineConfig = { root, configFile: false, logLevel: 'warn', publicDir: false };
  const into = (folder: string, file: string, format: 'es' | 'cjs'): NonNullable<InlineConfig['build']> => ({
    outDir: join(out, folder),
    emptyOutDir: false,
    minify: false,
    target: 'es2024',
    license: { fileName: `${file}.licenses.md` },
    rolldownOptions: { external: platform, output: { format, entryFileNames: file, codeSplitting: false } },
  });

  await Promise.all([
    buildMain(common, into('main', 'main.js', 'es')),
    // What the main process shares with others of Core's contract is a file of its own, loaded at the first use.
    build({
      ...common,
      ssr: { noExternal: true },
      build: {
        ...into('contracts', 'contracts.cjs', 'cjs'),
        ssr: join(root, 'core-contracts', 'domains', 'contracts.ts'),
      },
    }),
    // Most people never sign in to a connector, so its client is no part of the start.
    build({
      ...common,
      ssr: { noExternal: true },
      build: { ...into('mcp-oauth', 'mcpOAuth.cjs', 'cjs'), ssr: join(root, 'main', 'mcp', 'oauth', 'library.ts') },
    }),
    // Only a packaged application replaces itself.
    build({
      ...common,
      ssr: { noExternal: true },
      build: {
        ...into('app-updater', 'appUpdater.cjs', 'cjs'),
        ssr: join(root, 'main', 'updates', 'appUpdaterLibrary.ts'),
      },
    }),
    // The sandbox loads a single script, so each is built alone: together they would share a chunk.
    ...bridgeEntries().map(name =>
      build({
        ...common,
        ssr: { noExternal: true },
        build: { ...into('window-bridge', `${name}.js`, 'cjs'), ssr: join(root, 'window-bridge', name + ENTRY) },
      }),
    ),
    buildPages(common, join(out, 'renderer')),
    buildTerminalView(common, join(out, 'terminal-view')),
  ]);
}

/** Two scripts: the shell, which starts at once, and the hub, which it loads. */
const buildMain = (common: InlineConfig, into: NonNullable<InlineConfig['build']>) =>
  build({
    ...common,
    define: { VESKBRELL_UPDATES: JSON.stringify(updates) },
    ssr: { noExternal: true },
    build: {
      ...into,
      ssr: join(root, 'main', 'main.ts'),
      rolldownOptions: {
        external: platform,
        output: { format: 'es', entryFileNames: 'main.js', chunkFileNames: '[name].js' },
      },
    },
  });

const bridgeEntries = () =>
  readdirSync(join(root, 'window-bridge'))
    .filter(name => name.endsWith(ENTRY))
    .map(name => name.slice(0, -ENTRY.length));

async function buildPages(common: InlineConfig, outDir: string) {
  const built = await build({
    ...common,
    root: join(root, 'renderer'),
    base: './',
    build: {
      outDir,
      emptyOutDir: false,
      target: 'chrome140',
      license: { fileName: 'licenses.md' },
      // The policy of the pages allows neither inline scripts nor what the polyfill would do.
      modulePreload: { polyfill: false },
      chunkSizeWarningLimit: 4000,
      rolldownOptions: {
        // Libraries mark modules for servers that draw pages, which nobody does here.
        onwarn: (warning, warn) => warning.code === 'MODULE_LEVEL_DIRECTIVE' || warn(warning),
      },
    },
  });
  const files = [built].flat().flatMap(one => (one as Rolldown.RolldownOutput).output);
  const refused = files.find(({ fileName }) => REFUSED_PAGE_FILES.test(fileName));
  if (refused) throw new Error(`The pages may have no file such as ${refused.fileName}.`);
  // The list names only what is script.
  const font = '@fontsource/noto-sans-math';
  const license = await readFile(join(root, 'node_modules', font, 'LICENSE'), 'utf8');
  await appendFile(join(outDir, 'licenses.md'), `\n## ${font} (OFL-1.1)\n\n${license}`);
}

/** Loaded from the disk, where no page may have modules: one plain script beside its document, which brings its styles. */
async function buildTerminalView(common: InlineConfig, outDir: string) {
  const folder = join(root, 'terminal-view');
  await build({
    ...common,
    build: {
      outDir,
      emptyOutDir: false,
      target: 'chrome140',
      rolldownOptions: {
        input: join(folder, 'terminalView.ts'),
        output: { format: 'iife', entryFileNames: 'terminalView.js' },
      },
    },
  });
  await copyFile(join(folder, 'index.html'), join(outDir, 'index.html'));
}

if (import.meta.main) {
  const started = performance.now();
  await buildDist();
  const { size } = statSync(join(dist, 'main', 'main.js'));
  console.log(
    `Built dist in ${Math.round(performance.now() - started)} ms; main.js has ${Math.round(size / 1024)} KiB.`,
  );
}

// npm run build: the main process, the bridge scripts and the pages, into `dist`.
import { readdirSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { builtinModules } from 'node:module';
import { join, resolve } from 'node:path';
import { build, type InlineConfig, type Rolldown } from 'vite';

export interface BuildOptions {
  /** Where the sources are. */
  root?: string;
  /** Gets `main`, `window-bridge` and `renderer`. */
  outFolder?: string;
}

const ENTRY = '.entry.ts';
/** Updates deliver the pages under the same rule, and refuse a file of these kinds. */
const REFUSED_PAGE_FILES = /\.(?:mjs|gif|map)$/i;
const platform = ['electron', /^electron\//, /^node:/, ...builtinModules];

export async function buildApplication(options: BuildOptions = {}): Promise<void> {
  const root = resolve(options.root ?? join(import.meta.dirname, '..'));
  const out = resolve(options.outFolder ?? join(root, 'dist'));
  const common: InlineConfig = { root, configFile: false, logLevel: 'warn', publicDir: false };
  const into = (folder: string, file: string, format: 'es' | 'cjs'): NonNullable<InlineConfig['build']> => ({
    outDir: join(out, folder),
    emptyOutDir: false,
    minify: false,
    target: 'es2024',
    rolldownOptions: { external: platform, output: { format, entryFileNames: file, codeSplitting: false } },
  });

  await rm(out, { recursive: true, force: true });
  await Promise.all([
    build({
      ...common,
      ssr: { noExternal: true },
      build: { ...into('main', 'main.js', 'es'), ssr: join(root, 'main', 'main.ts') },
    }),
    // The sandbox loads a single script, so each is built alone: together they would share a chunk.
    ...bridgeEntries(root).map(name =>
      build({
        ...common,
        ssr: { noExternal: true },
        build: { ...into('window-bridge', `${name}.js`, 'cjs'), ssr: join(root, 'window-bridge', name + ENTRY) },
      }),
    ),
    buildPages(common, join(out, 'renderer')),
  ]);
}

const bridgeEntries = (root: string) =>
  readdirSync(join(root, 'window-bridge'))
    .filter(name => name.endsWith(ENTRY))
    .map(name => name.slice(0, -ENTRY.length));

async function buildPages(common: InlineConfig, outDir: string) {
  const built = await build({
    ...common,
    root: join(common.root!, 'renderer'),
    base: './',
    build: {
      outDir,
      emptyOutDir: false,
      target: 'chrome140',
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
}

if (import.meta.main) {
  const started = performance.now();
  await buildApplication();
  const size = statSync(join(import.meta.dirname, '..', 'dist', 'main', 'main.js')).size;
  console.log(
    `Built dist in ${Math.round(performance.now() - started)} ms; main.js has ${Math.round(size / 1024)} KiB.`,
  );
}

/** The libraries with which the window draws charts, diagrams and maps, and a small map of the world to draw on. */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import type { AnyRoute } from '../../../core-contracts/routes.ts';
import { UI_LIBS_MANIFEST_PATH, uiTilePathKind } from '../../../core-contracts/ui-components/libraries.ts';
import type { Core } from '../core.ts';
import { type CoreRequest, notFound, Reply, type Served } from '../server/handlers.ts';

const FILES = [
  { name: 'vega', file: 'build/vega.min.js' },
  { name: 'vega-lite', file: 'build/vega-lite.min.js' },
  // It comes as a module only, and pages take classic scripts.
  { name: 'vega-interpreter', file: 'build/vega-interpreter.js', bundled: 'vegaInterpreter' },
  { name: 'mermaid', file: 'dist/mermaid.min.js' },
  { name: 'maplibre-gl', file: 'dist/maplibre-gl-csp.js' },
  { name: 'maplibre-gl', file: 'dist/maplibre-gl-csp-worker.js' },
  { name: 'maplibre-gl', file: 'dist/maplibre-gl.css' },
];

const require = createRequire(import.meta.url);

async function bundle(entry: string, name: string): Promise<string> {
  const { build } = await import('vite');
  const made = await build({
    configFile: false,
    logLevel: 'silent',
    build: {
      write: false,
      lib: { entry, name, formats: ['iife'] },
      rolldownOptions: { checks: { pluginTimings: false } },
    },
  });
  const [{ output }] = [made].flat() as { output: { code: string }[] }[] as [{ output: { code: string }[] }];
  return output[0]!.code;
}

async function readLibrary({ name, file, bundled }: (typeof FILES)[number]) {
  // The main file of a package lies somewhere below its folder.
  const [folder = ''] = new RegExp(`^.*[/\\\\]node_modules[/\\\\]${name}(?=[/\\\\])`).exec(locate(name)) ?? [];
  const { version } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'));
  const entry = join(folder, file);
  const text = bundled ? await bundle(entry, bundled) : await readFile(entry, 'utf8');
  const integrity = `sha384-${createHash('sha384').update(text).digest('base64')}`;
  return { name, version, path: `/v2/ui-libs/${name}@${version}/${file.split('/').at(-1)}`, integrity, text };
}
function locate(name: string): string {
  try {
    return require.resolve(name);
  } catch {
    // Some packages have no entry for `require`.
    return join(dirname(require.resolve('vite/package.json')), '..', name, 'package.json');
  }
}

let libraries: Promise<Awaited<ReturnType<typeof readLibrary>>[]> | null = null;
const readAll = () => (libraries ??= Promise.all(FILES.map(readLibrary)));

const TYPES: Readonly<Record<string, string>> = { js: 'application/javascript', css: 'text/css' };

async function answerLibrary(path: string): Promise<Reply> {
  const all = await readAll();
  if (path === UI_LIBS_MANIFEST_PATH) {
    const names = [...new Set(all.map(({ name }) => name))];
    const libs = names.map(name => ({
      name,
      files: all.filter(one => one.name === name).map(one => ({ path: one.path, integrity: one.integrity })),
    }));
    return new Reply(200, { version: 1, libs });
  }
  const found = all.find(one => one.path === path);
  if (!found) return notFound('library');
  return new Reply(200, found.text, { 'content-type': TYPES[path.slice(path.lastIndexOf('.') + 1)]! });
}

const SIDE = 256;

/** A sheet of sea with the lines of the globe, each tile a little different. */
function tilePicture(z: number, x: number, y: number): Buffer {
  const rows = Buffer.alloc((SIDE * 3 + 1) * SIDE);
  const shade = (x + y) % 2 === 0 ? 0 : 4;
  for (let row = 0; row < SIDE; row++) {
    for (let column = 0; column < SIDE; column++) {
      const isLine = row === 0 || column === 0 || (z < 3 && (row % 64 === 0 || column % 64 === 0));
      const [red, green, blue] = isLine ? [176, 196, 202] : [222 - shade, 232 - shade, 234 - shade];
      rows.set([red!, green!, blue!], row * (SIDE * 3 + 1) + 1 + column * 3);
    }
  }
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  const head = Buffer.alloc(13);
  head.writeUInt32BE(SIDE, 0);
  head.writeUInt32BE(SIDE, 4);
  head.set([8, 2], 8);
  const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
  return Buffer.concat([
    signature,
    chunk('IHDR', head),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function answerTile(path: string): Reply {
  const [, map = '', rest = ''] = /^\/v2\/ui-libs\/tiles\/([^/]+)\/(.*)$/.exec(path) ?? [];
  const [, z, x, y] = /^s\/sea\/(\d+)\/(\d+)\/(\d+)\.png$/.exec(rest) ?? [];
  if (z) return new Reply(200, tilePicture(Number(z), Number(x), Number(y)), { 'content-type': 'image/png' });
  if (uiTilePathKind(path) !== 'style') return notFound('tile');
  const tiles = [`/v2/ui-libs/tiles/${map}/s/sea/{z}/{x}/{y}.png`];
  return new Reply(200, {
    version: 8,
    sources: { sea: { type: 'raster', tiles, tileSize: SIDE, maxzoom: 8, attribution: 'Local map' } },
    layers: [{ id: 'sea', type: 'raster', source: 'sea' }],
  });
}

const PREFIX = '/v2/ui-libs/';
const isBelow = (target: unknown): target is string => typeof target === 'string' && target.startsWith(PREFIX);

export function uiLibraryHandlers({ accounts }: Core): Served[] {
  const route: AnyRoute = {
    name: 'uiLibraries',
    side: 'gateway',
    methods: ['GET'],
    template: `${PREFIX}:file`,
    queryNames: [],
    accepts: (target, method = 'GET') => isBelow(target) && method === 'GET',
    read: target => (isBelow(target) ? {} : null),
    pathOrNull: () => null,
  };
  const answer = (request: CoreRequest) => {
    const { path } = request;
    if (uiTilePathKind(path) === null) return answerLibrary(path);
    // Maps are for who is signed in, the libraries for everybody.
    const signedIn = accounts.signedIn(request);
    return signedIn instanceof Reply ? signedIn : answerTile(path);
  };
  return [{ route, method: 'GET', answer }];
}

/** Gets Core's libraries: as scripts of the page, or as the text of a worker. Each is checked against Core's digests. */
import {
  digestsIn,
  UI_LIBS_MANIFEST_PATH,
  uiLibsManifestIntegrity,
} from '../../../../core-contracts/ui-components/libraries.ts';
import { api } from '../../../state/bridge.ts';

/** How Core names the files that are used here. // assumed */
const FILES = {
  vega: /\/vega@[^/]+\/(?:.+\/)?vega(?:\.min)?\.js$/,
  vegaLite: /\/vega-lite@[^/]+\/(?:.+\/)?vega-lite(?:\.min)?\.js$/,
  vegaInterpreter: /\/vega-interpreter@[^/]+\/.+\.js$/,
  mermaid: /\/mermaid@[^/]+\/(?:.+\/)?mermaid(?:\.min)?\.js$/,
  mapLibre: /\/maplibre-gl@[^/]+\/(?:.+\/)?maplibre-gl-csp\.js$/,
  mapLibreWorker: /\/maplibre-gl@[^/]+\/(?:.+\/)?maplibre-gl-csp-worker\.js$/,
} as const;
export type LibraryFile = keyof typeof FILES;

/** What was fetched once serves for as long as the page lives; a failure is forgotten, and the next one asks again. */
function remembered<T>(get: (name: string) => Promise<T>) {
  const held = new Map<string, Promise<T>>();
  return (name: string): Promise<T> => {
    let one = held.get(name);
    if (!one) {
      one = get(name);
      held.set(name, one);
      one.catch(() => held.delete(name));
    }
    return one;
  };
}

async function fetchText(path: string): Promise<string> {
  const { ok, status, body } = await api.uiLibs.fetch(path);
  if (!ok) throw new Error(`The library can’t be had (${status}).`);
  return body;
}
let manifest: Promise<ReadonlyMap<string, string>> | null = null;

/** A library by its digest. Core may have other versions by now: after a failure it is asked anew what there is. */
async function withLibrary<T>(file: string, use: (path: string, integrity: string) => Promise<T>): Promise<T> {
  const mine = (manifest ??= fetchText(UI_LIBS_MANIFEST_PATH).then(uiLibsManifestIntegrity));
  try {
    const found = [...(await mine)].find(([path]) => FILES[file as LibraryFile].test(path));
    if (!found) throw new Error(`There is no library ${file}.`);
    return await use(...found);
  } catch (error) {
    if (manifest === mine) manifest = null;
    throw error;
  }
}

const ALGORITHMS = { sha256: 'SHA-256', sha384: 'SHA-384', sha512: 'SHA-512' } as const;

async function isIntact(text: string, integrity: string): Promise<boolean> {
  const bytes = new TextEncoder().encode(text);
  for (const { name, base64 } of digestsIn(integrity)) {
    const digest = new Uint8Array(await crypto.subtle.digest(ALGORITHMS[name], bytes));
    if (btoa(String.fromCharCode(...digest)) === base64) return true;
  }
  return false;
}

/** The text of a library that a worker runs. */
export const libraryText = remembered(name =>
  withLibrary(name, async (path, integrity) => {
    const text = await fetchText(path);
    if (!(await isIntact(text, integrity))) throw new Error(`The library ${name} is damaged.`);
    return text;
  }),
) as (name: LibraryFile) => Promise<string>;

/** Runs a library in the page. What it defines stands in `globalThis` then. */
export const runLibrary = remembered(name =>
  withLibrary(name, async (path, integrity) => {
    const script = document.createElement('script');
    const done = Promise.withResolvers<void>();
    Object.assign(script, { src: api.uiLibs.scriptUrl(path), integrity, crossOrigin: 'anonymous' });
    script.onload = () => done.resolve();
    script.onerror = () => done.reject(new Error(`The library ${name} can’t be had.`));
    document.head.append(script);
    await done.promise.finally(() => script.remove());
  }),
) as (name: LibraryFile) => Promise<void>;

/** The files that the system's clipboard names: a copy of the file manager, or text that is nothing but paths. */
import { posix } from 'node:path';
import { fileURLToPath } from 'node:url';

export const PASTED_PATH_LIMITS = Object.freeze({
  maxPaths: 16,
  maxPathChars: 4_096,
  /** Of one file, whatever the page asks for. */
  maxFileBytes: 32 * 1024 * 1024,
});
const { maxPaths, maxPathChars } = PASTED_PATH_LIMITS;

export const linesOf = (text: string) =>
  text
    .split(/\r\n|\r|\n/)
    .map(line => line.trim())
    .filter(line => line !== '');
const distinct = (paths: string[]) => [...new Set(paths)];

export function filePathFromUrl(value: string): string | null {
  const text = value.trim();
  if (!/^file:\/\//i.test(text)) return null;
  try {
    const url = new URL(text);
    if (url.host !== '' && url.host !== 'localhost') return null;
    url.host = '';
    const path = fileURLToPath(url, { windows: false });
    return posix.isAbsolute(path) ? path.replace(/\/+$/, '') || '/' : null;
  } catch {
    return null;
  }
}

function pathOfLine(line: string): string | null {
  const isQuoted = line.length >= 2 && /^(["']).*\1$/.test(line);
  const text = isQuoted ? line.slice(1, -1) : line;
  const ofUrl = filePathFromUrl(text);
  if (ofUrl) return ofUrl;
  if (!text.startsWith('/') || text.startsWith('//')) return null;
  // As a terminal writes a path with blanks.
  return text.includes('\\ ') ? text.replace(/\\(.)/g, '$1') : text;
}

/** Nothing for a text that merely speaks of a path. */
export function parsePastedPathText(text: string): string[] {
  if (text.length > maxPaths * (maxPathChars + 2)) return [];
  const lines = linesOf(text);
  if (lines.length === 0 || lines.length > maxPaths) return [];
  const paths = lines.map(pathOfLine);
  const isAll = paths.every(path => path !== null && path.length <= maxPathChars && !path.includes('\0'));
  return isAll ? distinct(paths as string[]) : [];
}

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

function decodeEntity(whole: string, name: string): string {
  const [, hex, decimal] = /^#(?:x([0-9a-f]+)|([0-9]+))$/i.exec(name) ?? [];
  if (!hex && !decimal) return ENTITIES[name.toLowerCase()] ?? whole;
  const point = hex ? Number.parseInt(hex, 16) : Number(decimal);
  return point >= 1 && point <= 0x10ffff ? String.fromCodePoint(point) : whole;
}

/** Of the list that the file manager of macOS leaves. */
export function parseFilenamesPlist(plist: string): string[] {
  const names = [...plist.matchAll(/<string>([^<]{1,4096})<\/string>/g)].map(([, name]) =>
    name!.replace(/&([#a-z0-9]+);/gi, decodeEntity),
  );
  return distinct(names.filter(name => posix.isAbsolute(name))).slice(0, maxPaths);
}

function fileUrlPaths(text: string): string[] {
  const lines = linesOf(text).filter(line => !line.startsWith('#'));
  const paths = lines.flatMap(line => filePathFromUrl(line) ?? []).slice(0, maxPaths);
  return paths.length === Math.min(lines.length, maxPaths) ? distinct(paths) : [];
}

export interface ClipboardLike {
  read(): Promise<readonly { readonly types: readonly string[]; getType(type: string): Promise<unknown> }[]>;
  readText(): Promise<string>;
}

const FILENAMES = 'NSFilenamesPboardType';
const FILE_URLS = ['public.file-url', 'text/uri-list'];

/** The system's own formats have a longer name than those of the web. */
export const osClipboardType = (type: string, platform: NodeJS.Platform): string =>
  platform === 'darwin' && !type.includes('/') ? `electron application/osclipboard;format="${type}"` : type;

/** What the clipboard answered, by the step that asked for it. */
export interface ClipboardRepresentations {
  values: ReadonlyMap<string, string>;
  /** Never with content. */
  steps: { step: string; length: number }[];
  types: string[];
}

export async function readClipboardRepresentations(
  clipboard: ClipboardLike,
  platform: NodeJS.Platform,
): Promise<ClipboardRepresentations> {
  const items = await clipboard.read().catch(() => []);
  const values = new Map<string, string>();
  for (const type of [FILENAMES, ...FILE_URLS]) {
    let text = '';
    for (const item of items) {
      const name = [osClipboardType(type, platform), type].find(one => item.types.includes(one));
      const data = name && !text && (await item.getType(name).catch(() => null));
      if (data instanceof Blob) text = await data.text();
    }
    values.set(`item:${type}`, text);
  }
  values.set('readText', await clipboard.readText().catch(() => ''));
  return {
    values,
    steps: [...values].map(([step, { length }]) => ({ step, length })),
    types: [...new Set(items.flatMap(({ types }) => types))],
  };
}

export interface ClipboardPaths {
  source: 'file_copy' | 'text';
  paths: string[];
}

/** Null when it names no files. */
export async function readClipboardPaths(
  clipboard: ClipboardLike,
  platform: NodeJS.Platform,
  read?: ClipboardRepresentations,
): Promise<ClipboardPaths | null> {
  const { values } = read ?? (await readClipboardRepresentations(clipboard, platform));
  const textOf = (step: string) => values.get(step) ?? '';
  const names = parseFilenamesPlist(textOf(`item:${FILENAMES}`));
  if (names.length > 0) return { source: 'file_copy', paths: names };
  for (const type of FILE_URLS) {
    const paths = fileUrlPaths(textOf(`item:${type}`));
    if (paths.length > 0) return { source: 'file_copy', paths };
  }
  const paths = parsePastedPathText(textOf('readText'));
  return paths.length > 0 ? { source: 'text', paths } : null;
}

/** For developers whose paste finds nothing: what the clipboard offers, in lengths and names. */
export async function probeClipboard(clipboard: ClipboardLike, platform: NodeJS.Platform) {
  const read = await readClipboardRepresentations(clipboard, platform);
  const found = await readClipboardPaths(clipboard, platform, read);
  const { steps, types } = read;
  return {
    clipboardApi: 'items',
    steps,
    types,
    pathSource: found?.source ?? null,
    pathCount: found?.paths.length ?? 0,
  };
}
export type ClipboardProbe = Awaited<ReturnType<typeof probeClipboard>>;

export const clipboardStepsLine = (steps: ClipboardProbe['steps']): string =>
  steps.map(({ step, length }) => `${step} ${length}`).join(', ');

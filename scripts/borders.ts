// Who may import whom: between the rooms by a table, inside them by one rule: neither folders nor whole subjects import each
// other in a circle.
import { globSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';

const PURE = ['shared', 'core-contracts', 'core-adapter', 'window-contract'];

/** Room: what it may import besides itself. Rooms that are not listed may import anything. */
const ROOMS: Record<string, string[]> = {
  shared: [],
  'core-contracts': ['shared'],
  'core-adapter': ['shared', 'core-contracts'],
  'window-contract': ['shared', 'core-contracts', 'core-adapter'],
  main: PURE,
  'window-bridge': PURE,
  renderer: PURE,
  'terminal-view': PURE,
  'stand-ins': ['shared', 'core-contracts'],
};
const PAGES = ['renderer', 'terminal-view'];
/** Pages see these records of Core through one module, so that a name means the same on all of them. */
const FACADE = 'core-contracts/domains/contracts.ts';
const BEHIND_THE_FACADE =
  /^core-contracts\/(?:domains\/(?!contracts\.ts$)|artifacts\/artifact(?:Paths|Manifests|Status)\.ts$)/;
const MAY_USE_NODE = ['main', 'stand-ins'];
/** The platform is called here alone; its types may be named all over `main`. */
const callsPlatform = (file: string) =>
  /^(?:main\/shell|window-bridge|stand-ins)\//.test(file) || /^main\/.*\.wiring\.ts$/.test(file);
/** What only tests need lies in folders named `testing`, and may import anything. */
const isOnlyForTests = (file: string) => /\.test\.tsx?$|(?:^|\/)testing\//.test(file);

const IMPORT = /\b(?:import|export)\s+(type\s)?(?:[\w*{][^'"`;()]*?from\s+)?'([^']+)'|\bimport\(\s*'([^']+)'/g;

interface Import {
  file: string;
  from: string;
  isType: boolean;
}

function importsOf(root: string): Import[] {
  const files = globSync(`{${Object.keys(ROOMS).join(',')}}/**/*.{ts,tsx}`, { cwd: root })
    .map(file => file.split(sep).join('/'))
    .filter(file => !isOnlyForTests(file));
  return files.flatMap(file =>
    [...readFileSync(join(root, file), 'utf8').matchAll(IMPORT)].map(([, type, from, loaded]) => ({
      file,
      from: from ?? loaded!,
      isType: type !== undefined,
    })),
  );
}

const roomOf = (path: string) => path.split('/')[0]!;

function refusal({ file, from, isType }: Import): string | null {
  const room = roomOf(file);
  if (from.startsWith('node:')) return MAY_USE_NODE.includes(room) ? null : 'runs in pages too: take it as an option';
  if (from === 'electron') {
    const isFine = callsPlatform(file) || (isType && room === 'main');
    return isFine ? null : 'call the platform in a *.wiring.ts file, and take the call as an option';
  }
  if (!from.startsWith('.')) return null;
  const path = join(dirname(file), from).split(sep).join('/');
  if (PAGES.includes(room) && BEHIND_THE_FACADE.test(path)) return `take it from ${FACADE}`;
  const target = roomOf(path);
  return target === room || ROOMS[room]!.includes(target)
    ? null
    : `${room}/ may import only ${ROOMS[room]!.join(', ')}`;
}

/** Their functions are sent to pages as texts: what stands beside the one function, or is imported, would compile and then be missing there. */
const RUNS_IN_PAGES = 'main/browser/agent/page/*.ts';
const COMES_ALONG = /^(?:import type |(?:export )?(?:interface|type) |export function \w+\(|[\s})]|\/[/*]|$)/;

function leftBehind(root: string): string[] {
  return globSync(RUNS_IN_PAGES, { cwd: root })
    .map(file => file.split(sep).join('/'))
    .filter(file => !isOnlyForTests(file))
    .flatMap(file => {
      const lines = readFileSync(join(root, file), 'utf8').split('\n');
      const made = lines.filter(line => line.startsWith('export function'));
      const missing = lines.filter(line => !COMES_ALONG.test(line));
      return [...missing, ...made.slice(1)].map(
        line => `${file} runs in pages, where only its first function is known, and not this: ${line}`,
      );
    });
}

/** A subject is a folder of a room with all that lies in it. What chats hold lies below the features, their pages above. */
function subjectOf(path: string): string {
  const [room, ...below] = path.split('/');
  const depth = room === 'renderer' && below[0] === 'chat' && below[1] === 'state' ? 2 : 1;
  return [room, ...below.slice(0, depth)].join('/');
}

/** The circles between folders or subjects, each as the ways that close it. */
function circles(imports: Import[], placeOf: (path: string) => string): string[] {
  const ways = new Map<string, Map<string, string>>();
  for (const { file, from } of imports) {
    if (!from.startsWith('.') || roomOf(file) === 'stand-ins') continue;
    const [here, there] = [placeOf(file), placeOf(join(dirname(file), from).split(sep).join('/'))];
    if (here === there) continue;
    if (!ways.has(here)) ways.set(here, new Map());
    if (!ways.get(here)!.has(there))
      ways.get(here)!.set(there, `${file} → ${relative('.', join(dirname(file), from))}`);
  }
  const found: string[] = [];
  const done = new Set<string>();
  const path: string[] = [];
  const visit = (folder: string) => {
    const start = path.indexOf(folder);
    if (start >= 0) {
      const circle = [...path.slice(start), folder];
      found.push(
        circle
          .slice(1)
          .map((next, index) => `  ${ways.get(circle[index]!)!.get(next)}`)
          .join('\n'),
      );
    }
    if (start >= 0 || done.has(folder)) return;
    path.push(folder);
    for (const next of ways.get(folder)?.keys() ?? []) visit(next);
    path.pop();
    done.add(folder);
  };
  for (const folder of ways.keys()) visit(folder);
  return found;
}

/** What crosses a border under this root, in words. */
export function crossedBorders(root: string): string[] {
  const imports = importsOf(root);
  return [
    ...imports.flatMap(one => {
      const why = refusal(one);
      return why === null ? [] : [`${one.file} imports ${one.from}: ${why}.`];
    }),
    ...leftBehind(root),
    ...circles(imports, dirname).map(circle => `Folders import each other in a circle:\n${circle}`),
    ...circles(imports, subjectOf).map(circle => `Subjects import each other in a circle:\n${circle}`),
  ];
}

if (import.meta.main) {
  const crossed = crossedBorders(join(import.meta.dirname, '..'));
  for (const line of crossed) console.error(line);
  if (crossed.length > 0) process.exit(1);
}

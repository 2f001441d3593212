/** What a list of file operations comes to, in numbers and in the words of the card and of the system's box. */
import type { Bilingual } from '../../../shared/bilingual.ts';
import { cut } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { LOCAL_FILE_BATCH_COPY_OUT_DIR_COUNT_KEYS, LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS } from '../limits.ts';
import {
  type FileBatchDetail,
  type FileBatchOperation,
  fileBatchReviewFacts,
  type RunnerApprovalReview,
} from './fileBatch.ts';

type FullOpsKey = (typeof LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS)[number];
type CopyOutDirKey = (typeof LOCAL_FILE_BATCH_COPY_OUT_DIR_COUNT_KEYS)[number];
/** Only what is above zero. */
export type FileBatchFullCounts = Partial<Record<FullOpsKey | CopyOutDirKey, number>>;

export interface FileBatchCounts {
  deletes: number;
  moves: number;
  creates: number;
  modifies: number;
  outside: number;
  total: number;
}
type Basic = 'deletes' | 'moves' | 'creates' | 'modifies';

interface OperationRow {
  basic?: Basic;
  counted?: FullOpsKey;
  verb: Bilingual;
}
const OPERATIONS: Readonly<Record<string, OperationRow>> = {
  delete: { basic: 'deletes', verb: { zh: '删除', en: 'Delete' } },
  rmdir: { basic: 'deletes', verb: { zh: '删除文件夹', en: 'Delete folder' } },
  trash_out: { basic: 'deletes', verb: { zh: '放入废纸篓', en: 'Move to the Trash' } },
  move: { basic: 'moves', verb: { zh: '移动', en: 'Move' } },
  move_out: { basic: 'moves', counted: 'movesOut', verb: { zh: '移到项目外', en: 'Move out of the project' } },
  create: { basic: 'creates', verb: { zh: '新建', en: 'Create' } },
  mkdir: { basic: 'creates', verb: { zh: '新建文件夹', en: 'Create folder' } },
  write_out: { verb: { zh: '在项目外写入', en: 'Write outside the project' } },
  modify: { basic: 'modifies', verb: { zh: '修改', en: 'Change' } },
  copy: { counted: 'copies', verb: { zh: '复制', en: 'Copy' } },
  rename: { counted: 'renames', verb: { zh: '重命名', en: 'Rename' } },
  copy_out: { counted: 'copiesOut', verb: { zh: '复制到项目外', en: 'Copy out of the project' } },
  copy_in: { counted: 'copiesIn', verb: { zh: '复制进项目', en: 'Copy into the project' } },
  move_in: { counted: 'movesIn', verb: { zh: '移入项目', en: 'Move into the project' } },
  mkdir_out: { verb: { zh: '在项目外新建文件夹', en: 'Create folder outside the project' } },
};
const rowOf = (op: string): OperationRow | undefined => (Object.hasOwn(OPERATIONS, op) ? OPERATIONS[op] : undefined);

const isWholeFolder = ({ op, kind, files, entries }: FileBatchOperation) =>
  op === 'copy_out' && (kind === 'directory' || files !== undefined || entries !== undefined);

export function fileBatchCounts(items: readonly FileBatchOperation[]): FileBatchCounts {
  const counts = { deletes: 0, moves: 0, creates: 0, modifies: 0, outside: 0, total: items.length };
  for (const { op, replaces, outside } of items) {
    const basic = op === 'write_out' ? (replaces ? 'modifies' : 'creates') : rowOf(op)?.basic;
    if (basic) counts[basic]++;
    if (outside) counts.outside++;
  }
  return counts;
}

const aboveZero = <T extends Record<string, number>>(counts: T): Partial<T> =>
  Object.fromEntries(Object.entries(counts).filter(([, amount]) => amount > 0)) as Partial<T>;

export function fileBatchCopyOutDirCounts(items: readonly FileBatchOperation[]): FileBatchFullCounts {
  const folders = items.filter(isWholeFolder);
  const sum = (key: 'files' | 'size') => folders.reduce((total, folder) => total + (folder[key] ?? 0), 0);
  return aboveZero({ copiesOutDirs: folders.length, copiesOutDirFiles: sum('files'), copiesOutDirBytes: sum('size') });
}

/** Older lists don't say whether originals stay; they are told by the basic counts alone. */
export function fileBatchFullOpsCounts(items: readonly FileBatchOperation[]): FileBatchFullCounts {
  if (!items.some(({ keepsOriginal }) => keepsOriginal !== undefined)) return {};
  const counts: FileBatchFullCounts = {};
  for (const key of LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS) {
    const amount = items.filter(({ op }) => rowOf(op)?.counted === key).length;
    if (amount > 0) counts[key] = amount;
  }
  return { ...counts, ...fileBatchCopyOutDirCounts(items) };
}

const isChinese = (locale: string) => /^zh/i.test(locale);

type Counted = FileBatchFullCounts & { deletes?: number; moves?: number; outsideDirs?: number };

/** The counts of a complete list as one sentence; null when it has nothing that the basic counts don't tell. */
export function fileBatchFullOpsWords(counts: Counted, locale = 'en'): string | null {
  const of = (key: keyof Counted) => {
    const amount = counts[key];
    return typeof amount === 'number' && amount > 0 ? amount : 0;
  };
  if (!LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS.some(of)) return null;
  const folders = Math.min(of('copiesOutDirs'), of('copiesOut'));
  const files = of('copiesOutDirFiles');
  const copiesOut = of('copiesOut') - folders;
  const moves = Math.max(0, of('moves') - of('movesOut'));
  const zh = isChinese(locale);
  const parts = (rows: [number, string, string][]) =>
    rows.filter(([amount]) => amount > 0).map(([, chinese, english]) => (zh ? chinese : english));
  const inside = parts([
    [of('deletes'), `删除 ${of('deletes')}`, `${of('deletes')} delete`],
    [moves, `移动 ${moves}（原位置不再保留）`, `${moves} move (originals not kept)`],
    [of('copies'), `复制 ${of('copies')}（原件保留）`, `${of('copies')} copy (originals kept)`],
    [of('renames'), `重命名 ${of('renames')}`, `${of('renames')} rename`],
  ]);
  const across = parts([
    [of('movesOut'), `移动 ${of('movesOut')}（原位置不再保留）`, `${of('movesOut')} move (originals not kept)`],
    [copiesOut, `复制 ${copiesOut}（原件保留）`, `${copiesOut} copy (originals kept)`],
    [
      folders,
      `复制 ${folders} 个文件夹（${files} 个文件）到项目外（原件保留）`,
      `${folders} folder(s) (${files} file(s)) copied out of the project (originals kept)`,
    ],
    [of('movesIn'), `移入 ${of('movesIn')}（原文件放入废纸篓）`, `${of('movesIn')} moved in (sources to the Trash)`],
    [of('copiesIn'), `复制进项目 ${of('copiesIn')}（原件保留）`, `${of('copiesIn')} copied in (originals kept)`],
    [of('outsideDirs'), `新建文件夹 ${of('outsideDirs')}`, `${of('outsideDirs')} new folder(s)`],
  ]);
  const group = (heading: string, of: string[]) => (of.length > 0 ? [`${heading}${of.join(zh ? '、' : ', ')}`] : []);
  return [
    ...group(zh ? '项目内 ' : 'inside the project ', inside),
    ...group(zh ? '跨项目边界 ' : 'across the project boundary ', across),
  ].join(zh ? '；' : '; ');
}

export function fileBatchOperationText(item: FileBatchOperation, locale = 'en'): string {
  const zh = isChinese(locale);
  const verb = isWholeFolder(item) ? wholeFolderVerb(item, zh) : (rowOf(item.op)?.verb[zh ? 'zh' : 'en'] ?? item.op);
  return onOneLine(`${verb}: ${item.path}${item.to === null ? '' : ` → ${item.to}`}`);
}

function wholeFolderVerb({ files }: FileBatchOperation, zh: boolean): string {
  const amount = files === undefined ? '' : zh ? ` · ${files} 个文件` : ` · ${files} file(s)`;
  return zh ? `复制出整个文件夹${amount}（原件保留）` : `Copy the whole folder out${amount} (original kept)`;
}

/** What the system's box says of a list. The card in the window holds it whole. */
export interface NativeFileBatchFacts extends FileBatchCounts, FileBatchFullCounts {
  /** How many calls were put together. */
  calls: number;
  items: FileBatchOperation[];
  summary: string | null;
  outsideDirs?: number;
}

function factsOf(items: FileBatchOperation[], counts: FileBatchCounts, calls: number, summary: string | null) {
  const outsideDirs = items.filter(({ op }) => op === 'mkdir_out').length;
  return { ...counts, calls, items, summary, ...aboveZero({ outsideDirs }), ...fileBatchFullOpsCounts(items) };
}

export function nativeFileBatchFactsFromReview(review: RunnerApprovalReview, calls = 1): NativeFileBatchFacts | null {
  const facts = fileBatchReviewFacts(review);
  return facts && factsOf(facts.items, fileBatchCounts(facts.items), calls, facts.summary);
}

export function nativeFileBatchFactsFromDetail(detail: FileBatchDetail): NativeFileBatchFacts {
  const { deletes, moves, creates, modifies, outside, operations: total, items, summary } = detail;
  return factsOf(items, { deletes, moves, creates, modifies, outside, total }, 1, summary);
}

export const NATIVE_FILE_BATCH_SHOWN = { lineChars: 160, outside: 12, inside: 8 } as const;

const WORDS = {
  zh: {
    counts: ({ deletes, moves, creates, modifies, total }: FileBatchCounts) =>
      `共 ${total} 项：删除 ${deletes}、移动 ${moves}、新建 ${creates}、修改 ${modifies}`,
    complete: (total: number, words: string) => `共 ${total} 项：${words}`,
    movesIn: '移入项目的文件，其原文件会放入废纸篓。',
    copiesOut: '复制到项目外的内容不再受项目的撤销保护。',
    merged: (calls: number) => `合并了 ${calls} 次调用`,
    outside: (amount: number) => `项目外（${amount} 项）：`,
    boundary: (amount: number) => `跨项目边界（${amount} 项）：`,
    inside: '项目内：',
    more: (amount: number) => `……另外 ${amount} 项`,
    summary: 'AI 的说明',
  },
  en: {
    counts: ({ deletes, moves, creates, modifies, total }: FileBatchCounts) =>
      `${total} operation(s): ${deletes} delete, ${moves} move, ${creates} create, ${modifies} change`,
    complete: (total: number, words: string) => `${total} operation(s): ${words}`,
    movesIn: 'Files that are moved in leave their sources in the Trash.',
    copiesOut: 'What is copied out of the project can no longer be undone with it.',
    merged: (calls: number) => `${calls} calls put together`,
    outside: (amount: number) => `Outside the project (${amount}):`,
    boundary: (amount: number) => `Across the project boundary (${amount}):`,
    inside: 'Inside the project:',
    more: (amount: number) => `…and ${amount} more`,
    summary: "The AI's summary",
  },
};

export function nativeFileBatchLines(facts: NativeFileBatchFacts, locale = 'en'): string[] {
  const words = WORDS[isChinese(locale) ? 'zh' : 'en'];
  const { lineChars } = NATIVE_FILE_BATCH_SHOWN;
  const clip = (line: string) => (line.length > lineChars ? `${cut(line, lineChars - 1)}…` : line);
  const { items, calls, summary, deletes, moves, outsideDirs } = facts;
  const full = { ...fileBatchFullOpsCounts(items), ...carried(facts) };
  const told = fileBatchFullOpsWords({ deletes, moves, ...full, ...(outsideDirs && { outsideDirs }) }, locale);
  const listed = (shown: readonly FileBatchOperation[], max: number) => [
    ...shown.slice(0, max).map(item => `  ${clip(fileBatchOperationText(item, locale))}`),
    ...(shown.length > max ? [`  ${words.more(shown.length - max)}`] : []),
  ];
  const outside = items.filter(item => item.outside);
  const inside = items.filter(item => !item.outside);
  return [
    told === null ? words.counts(facts) : words.complete(Math.max(facts.total, items.length), told),
    ...(full.movesIn ? [words.movesIn] : []),
    ...(full.copiesOut ? [words.copiesOut] : []),
    ...(calls > 1 ? [words.merged(calls)] : []),
    ...(outside.length > 0 ? [(told === null ? words.outside : words.boundary)(outside.length)] : []),
    ...listed(outside, NATIVE_FILE_BATCH_SHOWN.outside),
    ...(outside.length > 0 && inside.length > 0 ? [words.inside] : []),
    ...listed(inside, NATIVE_FILE_BATCH_SHOWN.inside),
    ...(summary === null ? [] : ['', `${words.summary}: ${clip(summary)}`]),
  ];
}

/** The counts that the facts carry themselves. */
function carried(facts: NativeFileBatchFacts): FileBatchFullCounts {
  const counts: FileBatchFullCounts = {};
  for (const key of [...LOCAL_FILE_BATCH_FULL_OPS_COUNT_KEYS, ...LOCAL_FILE_BATCH_COPY_OUT_DIR_COUNT_KEYS]) {
    const amount = facts[key];
    if (amount !== undefined) counts[key] = amount;
  }
  return counts;
}

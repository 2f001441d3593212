/**
 * Files of a bound folder, as the Runner lists, reads, writes, deletes and searches them. Each answer must be for the
 * file asked for.
 * All limits but `readBytes` and `writeBytes`, and the forms of a search and of a change's id, are assumed.
 */
import {
  defaulted,
  isRecord,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { cut, digest, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { counted, cutCharacters, folderPath, isSafeDirectoryPath, runnerTime } from '../forms.ts';

export const LOCAL_FILES_LIMITS = {
  readBytes: 1024 * 1024,
  writeBytes: 4 * 1024 * 1024,
  listEntries: 2_000,
  summaryChars: 200,
  mediaTypeChars: 120,
  searchMatches: 200,
  searchPreviewChars: 300,
} as const;
/** In a Runner's hello: it serves the files of its folders, and deletes them too. */
export const LOCAL_FILES_FEATURE = 'files.v1';
export const LOCAL_FILES_DELETE_FEATURE = 'files.delete';

export const LOCAL_FILE_ENTRY_TYPES = ['file', 'directory', 'symlink', 'other'] as const;
/** The SHA-256 of the whole file. */
export const fileRevision = digest;
export const isFileRevision = (value: unknown): value is string => fileRevision(value) !== undefined;
export const isFileSearchQuery = (value: unknown): value is string =>
  typeof value === 'string' && /^[^\u0000-\u001f\u007f]{1,200}$/.test(value) && value.trim() !== '';
export const changeId = like(/^[A-Za-z0-9_.:-]{1,128}$/);
/** The run under which the Runner notes what a person did in the window. */
const userRunId = like(/^local_ui_[A-Za-z0-9_-]{1,64}$/);
const encoding = oneOf(['utf8', 'base64']);
const amount = or(counted(), 0);

const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')));

const entry = record({
  name: self(row => folderPath(own(row, 'path'))?.split('/').at(-1)),
  path: folderPath,
  type: or(oneOf(LOCAL_FILE_ENTRY_TYPES), 'other' as const),
  size: orNull(counted()),
  modifiedAt: orNull(runnerTime),
  ignored: or(is(true), false),
});
export type LocalFileEntry = Read<typeof entry>;
export const sanitizeFileEntry = (value: unknown, directory: string): LocalFileEntry | null => {
  const read = entry(value);
  return read && parentOf(read.path) === directory ? read : null;
};

export interface LocalFileListing {
  path: string;
  entries: LocalFileEntry[];
  truncated: boolean;
}

const names = new Intl.Collator(undefined, { numeric: true });

export function sanitizeFileListing(value: unknown, directory: string): LocalFileListing | null {
  if (!isRecord(value) || !isSafeDirectoryPath(directory)) return null;
  const path = own(value, 'path') ?? directory;
  if (typeof path !== 'string' || path.replace(/\/$/, '') !== directory) return null;
  const rows = own(value, 'entries');
  const read = readable((row: unknown) => sanitizeFileEntry(row, directory) ?? undefined, {
    look: LOCAL_FILES_LIMITS.listEntries,
    by: ({ path }) => path,
  })(rows);
  const isFolder = ({ type }: LocalFileEntry) => (type === 'directory' ? 1 : 0);
  return {
    path: directory,
    entries: (read ?? []).sort((a, b) => isFolder(b) - isFolder(a) || names.compare(a.name, b.name)),
    truncated: own(value, 'truncated') === true || hasMore(rows, LOCAL_FILES_LIMITS.listEntries),
  };
}

const hasMore = (rows: unknown, max: number) => Array.isArray(rows) && rows.length > max;

const content = where(
  record({
    path: folderPath,
    size: amount,
    revision: fileRevision,
    content: text(undefined, 0),
    encoding: defaulted(encoding, () => 'utf8' as const),
    truncated: or(is(true), false),
    mediaType: or(
      to(text(), value => cut(value, LOCAL_FILES_LIMITS.mediaTypeChars)),
      'application/octet-stream',
    ),
  }),
  file => file.encoding !== 'base64' || /^[A-Za-z0-9+/]*={0,2}$/.test(file.content),
);
export type LocalFileContent = Read<typeof content>;

/** The record, when it names this path; a receipt may leave the path out. */
const forPath =
  <T extends { path: string }>(read: Reader<T>) =>
  (value: unknown, path: string): T | null => {
    const got = read(value);
    return got?.path === path ? got : null;
  };
const forAskedPath =
  <T extends { path: string }>(read: Reader<T>) =>
  (value: unknown, path: string): T | null =>
    isRecord(value) ? forPath(read)({ ...value, path: own(value, 'path') ?? path }, path) : null;

export const sanitizeFileContent = forPath(content);

const writeReceipt = record({ path: folderPath, revision: fileRevision, bytes: amount, changeId: orNull(changeId) });
export type LocalFileWriteReceipt = Read<typeof writeReceipt>;
export const sanitizeFileWriteReceipt = forAskedPath(writeReceipt);

const deleteReceipt = record({
  path: folderPath,
  previousRevision: orNull(fileRevision),
  changeId: orNull(changeId),
  runId: orNull(userRunId),
});
export type LocalFileDeleteReceipt = Read<typeof deleteReceipt>;
export const sanitizeFileDeleteReceipt = forAskedPath(deleteReceipt);

const preview = (value: unknown) =>
  typeof value === 'string'
    ? cutCharacters(value.replace(/[\u0000-\u0008\u000b-\u001f\u007f]/g, ' '), LOCAL_FILES_LIMITS.searchPreviewChars)
    : '';
const match = record({ path: folderPath, line: counted(1), preview: self(row => preview(own(row, 'preview'))) });

export interface LocalFileSearchResult {
  matches: Read<typeof match>[];
  truncated: boolean;
}

export function sanitizeFileSearchResult(value: unknown): LocalFileSearchResult | null {
  if (!isRecord(value)) return null;
  const rows = own(value, 'matches');
  const matches = readable(match, { look: LOCAL_FILES_LIMITS.searchMatches })(rows);
  const isCut = own(value, 'truncated') === true || hasMore(rows, LOCAL_FILES_LIMITS.searchMatches);
  return matches ? { matches, truncated: isCut } : null;
}

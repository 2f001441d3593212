/** What is asked of a folder's files besides their path. What is missing, or null, is as usual; what is wrong refuses. */
import { fileRevision, LOCAL_FILES_LIMITS } from '../../../core-contracts/runner/files/projectFiles.ts';
import { directoryPath } from '../../../core-contracts/runner/forms.ts';
import { isRecord, or, type Read, type Reader, record } from '../../../shared/reading/read.ts';
import { count, int, oneOf, text } from '../../../shared/reading/values.ts';

const { readBytes, searchMatches } = LOCAL_FILES_LIMITS;
const usually =
  <T>(usual: T, read: Reader<T>): Reader<T> =>
  value =>
    value === undefined || value === null ? usual : read(value);
const options =
  <T>(read: Reader<T>): Reader<T> =>
  value =>
    read(isRecord(value) ? value : {});

const encoding = or(oneOf(['utf8', 'base64']), 'utf8' as const);
/** Of the last read; null where none is named. */
const expectedRevision = usually<string | null>(null, value => (value === '' ? null : fileRevision(value)));

export const readOptions = options(
  record({ offset: usually(0, count), length: usually(readBytes, int(1, readBytes)), encoding }),
);
export const writeOptions = options(record({ encoding, expectedRevision, summary: or(text(), '') }));
export const deleteOptions = options(record({ expectedRevision }));
export const searchOptions = options(
  record({ limit: usually(searchMatches, int(1, searchMatches)), pathPrefix: usually('', directoryPath) }),
);
export type ReadFileOptions = Read<typeof readOptions>;
export type WriteFileOptions = Read<typeof writeOptions>;
export type DeleteFileOptions = Read<typeof deleteOptions>;
export type SearchFileOptions = Read<typeof searchOptions>;

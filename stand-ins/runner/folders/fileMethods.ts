/** The files of bound folders, for the window. Every change goes into the journal. */
import { existsSync, lstatSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { LOCAL_FILES_DELETE_FEATURE, LOCAL_FILES_FEATURE } from '../../../core-contracts/runner/files/projectFiles.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { contentOf, journalOf } from '../changes/journal.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';
import { type BoundFolder, foldersOf, isIgnored, listFiles, placeOf, sha256 } from './folders.ts';

type FileMethods = Readonly<Record<string, (params: JsonRecord) => unknown>>;
const served = new WeakMap<Runner, FileMethods>();
/** The same, for what another computer of the account asks for. */
export const filesOf = (runner: Runner) => served.get(runner)!;

export const fileMethods: Subject = runner => {
  const folders = foldersOf(runner);
  const journal = journalOf(runner);
  runner.announce(LOCAL_FILES_FEATURE, LOCAL_FILES_DELETE_FEATURE);

  /** What stands there now must be what the caller last read. */
  function current(folder: BoundFolder, path: string, expected: unknown): string | null {
    if (folder.policy.scope === 'read_only') throw new Refusal('policy_denied');
    const content = contentOf(folder, path);
    const revision = content && sha256(content);
    if (revision !== null && expected === undefined)
      throw new Refusal('revision_required', { currentRevision: revision });
    if (expected !== undefined && expected !== revision) {
      throw new Refusal('revision_conflict', revision === null ? {} : { currentRevision: revision });
    }
    return revision;
  }

  const methods: FileMethods = {
    'files.list'({ rootId, path, limit, includeIgnored }) {
      const folder = folders.find(rootId);
      const place = path === '' ? folder.path : placeOf(folder, path);
      if (!existsSync(place) || !statSync(place).isDirectory()) throw new Refusal('file_not_found');
      const names = readdirSync(place).filter(name => includeIgnored === true || !isIgnored(name));
      const max = Number(limit ?? names.length);
      const entries = names.slice(0, max).map(name => {
        const stat = lstatSync(join(place, name));
        const type = stat.isFile()
          ? 'file'
          : stat.isDirectory()
            ? 'directory'
            : stat.isSymbolicLink()
              ? 'symlink'
              : 'other';
        return {
          path: path === '' ? name : `${path}/${name}`,
          type,
          size: stat.isFile() ? stat.size : null,
          modifiedAt: stat.mtime.toISOString(),
          ignored: isIgnored(name),
        };
      });
      return { path, entries, truncated: names.length > max };
    },
    'files.read'({ rootId, path, offset, length, encoding }) {
      const place = placeOf(folders.find(rootId), path);
      if (!existsSync(place) || !statSync(place).isFile()) throw new Refusal('file_not_found');
      const whole = readFileSync(place);
      const from = Number(offset ?? 0);
      const part = whole.subarray(from, from + Number(length ?? whole.length));
      const isText = !whole.subarray(0, 8_000).includes(0);
      if (encoding === 'utf8' && !isText) throw new Refusal('file_binary');
      return {
        path,
        size: whole.length,
        revision: sha256(whole),
        content: part.toString(encoding === 'base64' ? 'base64' : 'utf8'),
        encoding,
        truncated: from + part.length < whole.length,
        mediaType: isText ? 'text/plain' : 'application/octet-stream',
      };
    },
    'files.write'({ rootId, path, content, encoding, expectedRevision, summary }) {
      const folder = folders.find(rootId);
      current(folder, String(path), expectedRevision);
      const bytes = Buffer.from(String(content), encoding === 'base64' ? 'base64' : 'utf8');
      const work = { runId: `local_ui_${hex(8)}`, title: typeof summary === 'string' ? summary : null };
      const { changeId, after } = journal.write(folder, work, String(path), bytes);
      return { path, revision: after, bytes: bytes.length, changeId };
    },
    'files.delete'({ rootId, path, expectedRevision }) {
      const folder = folders.find(rootId);
      const previousRevision = current(folder, String(path), expectedRevision);
      if (previousRevision === null) throw new Refusal('file_not_found');
      const runId = `local_ui_${hex(8)}`;
      const { changeId } = journal.write(folder, { runId }, String(path), null);
      return { path, previousRevision, changeId, runId };
    },
    'files.search'({ rootId, q, limit, pathPrefix }) {
      const folder = folders.find(rootId);
      const wanted = String(q).toLowerCase();
      const prefix = typeof pathPrefix === 'string' && pathPrefix !== '' ? `${pathPrefix}/` : '';
      const matches = listFiles(folder.path)
        .filter(({ path }) => path.startsWith(prefix))
        .flatMap(({ path }) =>
          readFileSync(join(folder.path, path), 'utf8')
            .split('\n')
            .flatMap((line, at) =>
              line.toLowerCase().includes(wanted) ? [{ path, line: at + 1, preview: line }] : [],
            ),
        );
      const max = Number(limit ?? matches.length);
      return { matches: matches.slice(0, max), truncated: matches.length > max };
    },
  };
  served.set(runner, methods);
  return methods;
};

/** The files of a project at Core, and every state that it had. */

import { isLocalImportVersionSource } from '../../../core-adapter/projects/projectWorkspace.ts';
import type { ProjectWorkspaceHydrate } from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';
import type {
  LocalFileContent,
  LocalFileEntry,
  LocalFileListing,
} from '../../../core-contracts/runner/files/projectFiles.ts';
import { decodeBase64 } from '../../../shared/base64.ts';
import { readable, record } from '../../../shared/reading/read.ts';
import { cut, digest, text } from '../../../shared/reading/values.ts';
import type { ProjectFileEntry, ProjectSummary } from '../../../window-contract/requests/projects.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner.ts';
import { api, isRefusal, type Refusal } from '../../state/bridge.ts';
import { settings } from '../../state/stores.ts';
import { wordsIn } from '../../words/useWords.ts';
import { commandBus, hydrateOf, told } from '../core/coreClients.ts';
import { onProjectChanges, projectChanged } from '../core/projectList.ts';
import type { ProjectSource } from './source.ts';
import { sourceWords } from './sourceWords.ts';

const SHOWN_STATES = 50;
const SHOWN_CHARS = 1_000_000;
const names = new Intl.Collator(undefined, { numeric: true });
const refusal = (code: string): Refusal => ({ success: false, code });

/** The entries right below a folder, made of the paths of all files. */
export function listingOf(files: readonly ProjectFileEntry[], folder: string): LocalFileListing {
  const prefix = folder === '' ? '' : `${folder}/`;
  const found = new Map<string, LocalFileEntry>();
  for (const { relativePath, size = null, omitted = false } of files) {
    if (!relativePath.startsWith(prefix)) continue;
    const [name = '', ...below] = relativePath.slice(prefix.length).split('/');
    const isFile = below.length === 0;
    const entry = { name, path: prefix + name, modifiedAt: null };
    if (isFile) found.set(name, { ...entry, type: 'file', size, ignored: omitted });
    else if (!found.has(name)) found.set(name, { ...entry, type: 'directory', size: null, ignored: false });
  }
  const isFolder = ({ type }: LocalFileEntry) => (type === 'directory' ? 1 : 0);
  const entries = [...found.values()].sort((a, b) => isFolder(b) - isFolder(a) || names.compare(a.name, b.name));
  return { path: folder, entries, truncated: false };
}

function textOf(data: string): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(decodeBase64(data) ?? new Uint8Array());
  } catch {
    return null;
  }
}

const entryShape = record({ fileId: text(), fileVersionId: text(), relativePath: text(), contentDigest: digest });
type Entry = NonNullable<ReturnType<typeof entryShape>>;
type State = ProjectWorkspaceHydrate['checkpoints'][number];

/** By path, the files of a state of the project. */
const entriesOf = (state: State | undefined): Map<string, Entry> => {
  const entries = readable(entryShape)((state as { entries?: unknown } | undefined)?.entries) ?? [];
  return new Map(entries.map(one => [one.relativePath, one]));
};

/** In the order in which they came to be. */
const statesOf = ({ checkpoints }: ProjectWorkspaceHydrate): State[] =>
  checkpoints.toSorted((a, b) => (a.ordinal ?? 0) - (b.ordinal ?? 0));

export function changesOf(whole: ProjectWorkspaceHydrate): RunChangesWithFacts[] {
  const t = wordsIn(sourceWords, settings.get().language);
  const states = statesOf(whole);
  const imported = new Set(
    whole.fileVersions.filter(one => isLocalImportVersionSource(one.source)).map(one => one.fileVersionId),
  );
  const titles = new Map(whole.changesets.map(one => [one.changesetId, one.title]));
  const told = states.map((state, at): RunChangesWithFacts => {
    const [before, after] = [entriesOf(states[at - 1]), entriesOf(state)];
    const file = (path: string, change: 'added' | 'modified' | 'deleted') => ({
      ...{ changeId: null, path, previousPath: null, change, state: 'unknown' as const },
      beforeRevision: before.get(path)?.contentDigest ?? null,
      ...{ afterRevision: after.get(path)?.contentDigest ?? null, currentRevision: null },
    });
    const changed = [...after.values()].flatMap(({ relativePath, contentDigest }) => {
      const earlier = before.get(relativePath);
      if (earlier?.contentDigest === contentDigest) return [];
      return [file(relativePath, earlier ? 'modified' : 'added')];
    });
    const gone = [...before.keys()].filter(path => !after.has(path)).map(path => file(path, 'deleted'));
    const isFromFolder = changed.some(({ path }) => imported.has(after.get(path)?.fileVersionId ?? ''));
    const { changesetId } = state as { changesetId?: string | null };
    return {
      ...{ runId: state.checkpointId, startedAt: null, finishedAt: state.createdAt ?? null },
      title: titles.get(changesetId ?? '') ?? (isFromFolder ? t.fromFolder : t.changed),
      files: [...changed, ...gone],
      ...{ unsandboxedCommands: [], commands: [] },
    };
  });
  return told.reverse().slice(0, SHOWN_STATES);
}

/** A retry asks with the same key: Core restores once, however often its answer is lost. */
const keys = new Map<string, string>();

export function coreSource({ id, label }: Pick<ProjectSummary, 'id' | 'label'>): ProjectSource {
  // Asked for once for all folders of a view, until something changes.
  let files: Promise<readonly ProjectFileEntry[] | Refusal> | null = null;
  let ids: ReturnType<typeof commandBus.fileTree> | null = null;
  let whole: Promise<ProjectWorkspaceHydrate> | null = null;
  const forget = () => {
    [files, ids, whole] = [null, null, null];
  };
  const allFiles = () => {
    files ??= api.project.files(id).then(answer => (isRefusal(answer) ? answer : answer.entries));
    return files;
  };
  const project = () => {
    whole ??= hydrateOf(id);
    return whole;
  };
  const contentOf = async (entry: Entry | undefined) =>
    entry ? textOf((await commandBus.readFile(id, entry.fileId, entry.fileVersionId)).data) : null;
  const stateAt = async (checkpointId: string) => {
    const states = statesOf(await project());
    const at = states.findIndex(one => one.checkpointId === checkpointId);
    return [states[at - 1], states[at], states.at(-1)].map(entriesOf);
  };

  return {
    id,
    name: label,
    async list(folder) {
      const all = await allFiles();
      if (isRefusal(all)) forget();
      return isRefusal(all) ? all : listingOf(all, folder);
    },
    async read(path, encoding): Promise<LocalFileContent | Refusal> {
      const tree = await told(() => (ids ??= commandBus.fileTree(id)));
      if (isRefusal(tree)) {
        forget();
        return tree;
      }
      const file = tree.find(one => one.relativePath === path);
      if (!file?.fileId) {
        const all = await allFiles();
        const isNamed = !isRefusal(all) && all.some(one => one.relativePath === path && one.omitted);
        return refusal(isNamed ? 'file_in_folder' : 'file_not_found');
      }
      const read = await told(() => commandBus.readFile(id, file.fileId!));
      if (isRefusal(read)) return read;
      const content = encoding === 'base64' ? read.data : textOf(read.data);
      if (content === null) return refusal('file_binary');
      const shown = encoding === 'base64' ? content : cut(content, SHOWN_CHARS);
      const facts = { path, size: read.byteLength, revision: read.contentDigest, encoding };
      return { ...facts, content: shown, truncated: shown !== content, mediaType: 'application/octet-stream' };
    },
    search: query =>
      told(async () => {
        const results = await commandBus.search(id, query);
        const matches = results.flatMap(({ relativePath: path, line = 1, preview = '' }) =>
          path ? [{ path, line, preview }] : [],
        );
        return { matches, truncated: false };
      }),
    changes: () => told(async () => changesOf(await project())),
    diff: (checkpointId, path) =>
      told(async () => {
        const [earlier, state, now] = await stateAt(checkpointId);
        const entries = [earlier, state, now].map(one => one?.get(path));
        const [before, after, current] = await Promise.all(entries.map(contentOf));
        const isBinary = entries.some((entry, at) => entry && [before, after, current][at] === null);
        const texts = { before: before ?? null, after: after ?? null, current: current ?? null };
        return { path, ...texts, binary: isBinary, truncated: false };
      }),
    restore: checkpointId =>
      told(async () => {
        const expectedHeadCheckpointId = (await project()).project.headCheckpointId;
        const about = `${checkpointId} ${expectedHeadCheckpointId}`;
        const key = keys.get(about) ?? crypto.randomUUID();
        keys.set(about, key);
        try {
          return await commandBus.restoreCheckpoint({ projectId: id, checkpointId, expectedHeadCheckpointId }, key);
        } finally {
          forget();
          projectChanged();
        }
      }),
    onChanged: changed =>
      onProjectChanges(() => {
        forget();
        changed();
      }),
  };
}

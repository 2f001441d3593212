/** What Core tells of the files and states of a project, as the views draw it. */
import { isLocalImportVersionSource } from '../../../core-adapter/projects/projectWorkspace.ts';
import type { ProjectWorkspaceHydrate } from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';
import type { LocalFileEntry, LocalFileListing } from '../../../core-contracts/runner/files/projectFiles.ts';
import { readable, record } from '../../../shared/reading/read.ts';
import { digest, text } from '../../../shared/reading/values.ts';
import type { ProjectFileEntry } from '../../../window-contract/requests/projects.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';

const SHOWN_STATES = 50;
const names = new Intl.Collator(undefined, { numeric: true });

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

const entryShape = record({ fileId: text(), fileVersionId: text(), relativePath: text(), contentDigest: digest });
export type Entry = NonNullable<ReturnType<typeof entryShape>>;
type State = ProjectWorkspaceHydrate['checkpoints'][number];

/** By path, the files of a state of the project. */
export const entriesOf = (state: State | undefined): Map<string, Entry> => {
  const entries = readable(entryShape)((state as { entries?: unknown } | undefined)?.entries) ?? [];
  return new Map(entries.map(one => [one.relativePath, one]));
};

/** In the order in which they came to be. */
export const statesOf = ({ checkpoints }: ProjectWorkspaceHydrate): State[] =>
  checkpoints.toSorted((a, b) => (a.ordinal ?? 0) - (b.ordinal ?? 0));

const contentOf = (state: State | undefined) =>
  JSON.stringify([...entriesOf(state)].map(([path, { contentDigest }]) => [path, contentDigest]).sort());
/** Whether the files stand now as they did in an earlier state. */
export function isSameState(whole: ProjectWorkspaceHydrate, checkpointId: string): boolean {
  const states = statesOf(whole);
  return contentOf(states.find(one => one.checkpointId === checkpointId)) === contentOf(states.at(-1));
}

/** What each state changed, newest first. */
export function changesOf(
  whole: ProjectWorkspaceHydrate,
  t: { fromFolder: string; wentBack: string; changed: string },
): RunChangesWithFacts[] {
  // One more than is shown: the oldest is told by what was before it.
  const states = statesOf(whole).slice(-SHOWN_STATES - 1);
  const imports = new Map(
    whole.fileVersions.flatMap(({ fileVersionId, source }) =>
      isLocalImportVersionSource(source) ? [[fileVersionId, source.localImportId]] : [],
    ),
  );
  /** A state that went back to an earlier one brings what an import of then had brought. */
  const known = new Set<string | undefined>([undefined]);
  const contents = new Set<string>();
  const titles = new Map(whole.changesets.map(one => [one.changesetId, one.title]));
  const told = states.map((state, at): RunChangesWithFacts => {
    const [before, after] = [entriesOf(states[at - 1]), entriesOf(state)];
    const file = (path: string, change: 'added' | 'modified' | 'deleted') => ({
      changeId: null,
      path,
      previousPath: null,
      change,
      state: 'unknown' as const,
      beforeRevision: before.get(path)?.contentDigest ?? null,
      afterRevision: after.get(path)?.contentDigest ?? null,
      currentRevision: null,
    });
    const changed = [...after.values()].flatMap(({ relativePath, contentDigest }) => {
      const earlier = before.get(relativePath);
      if (earlier?.contentDigest === contentDigest) return [];
      return [file(relativePath, earlier ? 'modified' : 'added')];
    });
    const gone = [...before.keys()].filter(path => !after.has(path)).map(path => file(path, 'deleted'));
    const brought = [...after.values()].map(({ fileVersionId }) => imports.get(fileVersionId));
    const isFromFolder = brought.some(one => !known.has(one));
    for (const one of brought) known.add(one);
    const content = contentOf(state);
    const hasGoneBack = contents.has(content);
    contents.add(content);
    const { changesetId } = state as { changesetId?: string | null };
    return {
      runId: state.checkpointId,
      startedAt: null,
      finishedAt: state.createdAt ?? null,
      title: titles.get(changesetId ?? '') ?? (isFromFolder ? t.fromFolder : hasGoneBack ? t.wentBack : t.changed),
      files: [...changed, ...gone],
      unsandboxedCommands: [],
      notes: [],
    };
  });
  return told.reverse().slice(0, SHOWN_STATES);
}

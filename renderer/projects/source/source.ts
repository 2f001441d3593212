/** The files of a project and what was done to them, wherever they are kept: the views know nothing else of it. */
import type {
  LocalFileContent,
  LocalFileListing,
  LocalFileSearchResult,
} from '../../../core-contracts/runner/files/projectFiles.ts';
import type { LocalFileDiff, LocalRevertResult } from '../../../core-contracts/runner/files/runChanges.ts';
import { isOpenRun, type LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import { orNull, type Read, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import type {
  LocalRunnerBindingSummary,
  RunChangesWithFacts,
} from '../../../window-contract/requests/runner/runner.ts';
import type { IsolatedImageSource } from '../../../window-contract/viewers/isolatedImage.ts';
import { operationAnswer } from '../../page/operation.ts';
import { folderName } from '../../runner/folders/folderName.ts';
import { api, type Refusal } from '../../state/bridge.ts';
import { settings } from '../../state/stores.ts';
import { wordsIn } from '../../words/useWords.ts';
import { sourceWords } from './sourceWords.ts';

type Told<T> = Promise<T | Refusal>;

/** A picture, sound or film as the isolated viewers take it. This page decodes none of them itself. */
type ViewedFile = Extract<IsolatedImageSource, { kind: 'bound_file' | 'inline' }>;

export interface ProjectSource {
  /** Another one: everything is read anew. */
  id: string;
  name: string;
  /** Folders first. The project itself is ''. */
  list(folder: string): Told<LocalFileListing>;
  /** `length`: so many bytes are enough, where it can be read in parts. */
  read(path: string, encoding: 'utf8' | 'base64', length?: number): Told<LocalFileContent>;
  viewed(path: string): Told<ViewedFile>;
  search(query: string): Told<LocalFileSearchResult>;
  /** Plans an edit of a text as the person has read it, and names the command that waits for their word. */
  planEdit?(file: Pick<LocalFileContent, 'path' | 'revision' | 'content'>, text: string): Told<{ commandId: string }>;
  /** Only of the file as the person has read it. Both can be undone among the changes. Gives the new revision. */
  write?(file: Pick<LocalFileContent, 'path' | 'revision'>, text: string): Told<Pick<LocalFileContent, 'revision'>>;
  remove?(file: Pick<LocalFileContent, 'path' | 'revision'>): Told<unknown>;
  /** By run, newest first. */
  changes(): Told<RunChangesWithFacts[]>;
  diff(runId: string, path: string): Told<LocalFileDiff>;
  /** Null undoes all that the run changed. */
  undo?(runId: string, paths: string[] | null): Told<LocalRevertResult>;
  /** Makes the whole project as it was after these changes. What came later stays among its states. */
  restore?(runId: string): Told<unknown>;
  /** Only where the system can show it. */
  reveal?(path: string): Told<unknown>;
  /** A file, with the program that the system has for it. What would run is only shown in its folder. */
  open?(path: string): Told<unknown>;
  onChanged(changed: () => void): () => void;
}

const { localRunner } = api;
const editOf = (path: string) => wordsIn(sourceWords, settings.get().language).edited(path);

export const isRunIn =
  ({ rootId }: Pick<LocalRunnerBindingSummary, 'rootId'>) =>
  (run: LocalAgentRun): boolean =>
    run.rootId === rootId && isOpenRun(run);

/** A folder of this computer, read through the Local Runner. */
export const folderSource = ({ rootId, displayPath }: LocalRunnerBindingSummary): ProjectSource => ({
  id: rootId,
  name: folderName({ displayPath }),
  list: folder => operationAnswer(localRunner.filesList(rootId, folder)),
  read: (path, encoding, length) =>
    operationAnswer(localRunner.filesRead(rootId, path, { encoding, ...(length && { length }) })),
  viewed: async path => ({ kind: 'bound_file', rootId, path }),
  search: query => operationAnswer(localRunner.filesSearch(rootId, query)),
  write: ({ path, revision: expectedRevision }, text) =>
    operationAnswer(localRunner.filesWrite(rootId, path, text, { expectedRevision, summary: editOf(path) })),
  remove: ({ path, revision: expectedRevision }) =>
    operationAnswer(localRunner.filesDelete(rootId, path, { expectedRevision })),
  changes: () => operationAnswer(localRunner.listChanges(rootId)),
  diff: (runId, path) => operationAnswer(localRunner.fileDiff(rootId, runId, path)),
  undo: (runId, paths) => operationAnswer(localRunner.revert(rootId, runId, paths)),
  reveal: path => operationAnswer(localRunner.revealFile(rootId, path, 'reveal')),
  open: path => operationAnswer(localRunner.revealFile(rootId, path, 'open')),
  onChanged: changed => localRunner.onChanges(hint => void (hint.rootId === rootId && changed())),
});

const id = orNull(text(512));
const readRef = record({ projectId: id, rootId: id });
/** What a view of a project is opened with. One that Core doesn't know yet has only its folder. */
export type ProjectRef = Read<typeof readRef>;

export function folderOf(
  folders: readonly LocalRunnerBindingSummary[],
  ref: unknown,
): LocalRunnerBindingSummary | undefined {
  const { projectId = null, rootId = null } = readRef(ref) ?? {};
  return folders.find(one =>
    rootId === null ? one.projectId !== null && one.projectId === projectId : one.rootId === rootId,
  );
}

export const projectIdOf = (ref: unknown): string | null => readRef(ref)?.projectId ?? null;

/** The files of a project at Core, and every state that it had. */

import type { ProjectWorkspaceHydrate } from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';
import type { LocalFileContent } from '../../../core-contracts/runner/files/projectFiles.ts';
import { decodeBase64 } from '../../../shared/base64.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { ProjectFileEntry, ProjectSummary } from '../../../window-contract/requests/projects.ts';
import { api, isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import { settings } from '../../state/stores.ts';
import { wordsIn } from '../../words/useWords.ts';
import { commandBus, hydrateAnew, hydrateOf, repeated, valueOrRefusal } from '../core/coreClients.ts';
import { onProjectChanges, projectChanged, projectChanges } from '../core/projectList.ts';
import { changesOf, type Entry, entriesOf, isSameState, listingOf, statesOf } from './coreStates.ts';
import { hunkBetween } from './hunkBetween.ts';
import type { ProjectSource } from './source.ts';
import { sourceWords } from './sourceWords.ts';

const SHOWN_CHARS = 1_000_000;
const refusal = (code: string): Refusal => ({ success: false, code });

function textOf(data: string): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(decodeBase64(data) ?? new Uint8Array());
  } catch {
    return null;
  }
}

/** A retry asks with the same key: Core does it once, however often its answer is lost. */
const keys = new Map<string, string>();
function keyOf(about: string): string {
  const key = keys.get(about) ?? crypto.randomUUID();
  keys.set(about, key);
  return key;
}

export function coreSource({ id, label }: Pick<ProjectSummary, 'id' | 'label'>): ProjectSource {
  // Asked for once for all folders of a view, until something changes.
  let files: Promise<readonly ProjectFileEntry[] | Refusal> | null = null;
  let ids: ReturnType<typeof commandBus.fileTree> | null = null;
  let whole: Promise<ProjectWorkspaceHydrate> | null = null;
  let readAt = projectChanges();
  const forget = () => {
    [files, ids, whole] = [null, null, null];
    readAt = projectChanges();
  };
  const forgetOld = () => void (readAt !== projectChanges() && forget());
  const allFiles = () => {
    forgetOld();
    files ??= api.project.files(id).then(answer => (isRefusal(answer) ? answer : answer.entries));
    return files;
  };
  const project = () => {
    forgetOld();
    whole ??= hydrateOf(id);
    return whole;
  };
  const contentOf = async (entry: Entry | undefined) =>
    entry ? textOf((await commandBus.readFile(id, entry.fileId, entry.fileVersionId)).data) : null;
  const fileAt = async (path: string) => {
    forgetOld();
    const tree = await valueOrRefusal(() => (ids ??= commandBus.fileTree(id)));
    if (isRefusal(tree)) {
      forget();
      return tree;
    }
    const file = tree.find(one => one.relativePath === path);
    if (file?.fileId) return valueOrRefusal(() => commandBus.readFile(id, file.fileId!));
    const all = await allFiles();
    const isNamed = !isRefusal(all) && all.some(one => one.relativePath === path && one.omitted);
    return refusal(isNamed ? 'file_in_folder' : 'file_not_found');
  };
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
      const read = await fileAt(path);
      if (isRefusal(read)) return read;
      const content = encoding === 'base64' ? read.data : textOf(read.data);
      if (content === null) return refusal('file_binary');
      const shown = encoding === 'base64' ? content : cut(content, SHOWN_CHARS);
      const facts = { path, size: read.byteLength, revision: read.contentDigest, encoding };
      return { ...facts, content: shown, truncated: shown !== content, mediaType: 'application/octet-stream' };
    },
    async viewed(path) {
      const read = await fileAt(path);
      if (isRefusal(read)) return read;
      return { kind: 'inline', base64: read.data, label: path.slice(path.lastIndexOf('/') + 1), declared: null };
    },
    search: query =>
      valueOrRefusal(async () => {
        const results = await commandBus.search(id, query);
        const matches = results.flatMap(({ relativePath: path, line = 1, preview = '' }) =>
          path ? [{ path, line, preview }] : [],
        );
        return { matches, truncated: false };
      }),
    planEdit: ({ path, revision, content }, text) =>
      repeated(async () => {
        const hunk = hunkBetween(content, text);
        if (!hunk) throw new Error('Nothing was changed.');
        const about = JSON.stringify([id, path, revision, text]);
        const patch = { baseContentHash: revision, hunks: [hunk] };
        const intent = wordsIn(sourceWords, settings.get().language).edited(path);
        const operations = [{ effect: 'patch' as const, relativePath: path, patch }];
        const { command } = await commandBus.editPlan({ intent, projectId: id, operations }, keyOf(about));
        // Planned again, the same text is another plan: the person may have dropped this one.
        keys.delete(about);
        projectChanged();
        return { commandId: command.commandId };
      }),
    changes: () =>
      valueOrRefusal(async () => changesOf(await project(), wordsIn(sourceWords, settings.get().language))),
    diff: (checkpointId, path) =>
      valueOrRefusal(async () => {
        const [earlier, state, now] = await stateAt(checkpointId);
        const entries = [earlier, state, now].map(one => one?.get(path));
        const [before, after, current] = await Promise.all(entries.map(contentOf));
        const isBinary = entries.some((entry, at) => entry && [before, after, current][at] === null);
        const texts = { before: before ?? null, after: after ?? null, current: current ?? null };
        return { path, ...texts, binary: isBinary, truncated: false };
      }),
    async restore(checkpointId) {
      const before = await valueOrRefusal(async () => (await project()).project.headCheckpointId);
      if (isRefusal(before)) return before;
      const key = keyOf(`${checkpointId} ${before}`);
      const asked = { projectId: id, checkpointId, expectedHeadCheckpointId: before };
      const restored = await settled(
        valueOrRefusal(() => commandBus.restoreCheckpoint(asked, key)),
        async () => {
          const now = await hydrateAnew(id);
          return now.project.headCheckpointId !== before && isSameState(now, checkpointId);
        },
      );
      forget();
      projectChanged();
      return restored;
    },
    onChanged: onProjectChanges,
  };
}

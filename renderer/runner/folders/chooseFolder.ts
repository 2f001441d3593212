/** The folders of this computer outside of its pages: their names, and which one the person means. */
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { session, settings } from '../../state/stores.ts';
import { textIn } from '../../words/useWords.ts';
import { folderWords } from './folderWords.ts';

/** Null until they were read. */
export const folders = createStore<{ list: readonly LocalRunnerBindingSummary[] | null }>({ list: null });

async function readFolders() {
  const { identity } = session.get();
  const list = await ask(api.localRunner.listBindings());
  if (identity === session.get().identity && !isRefusal(list)) folders.set({ list });
  return folders.get().list ?? [];
}
api.localRunner.onBindings(list => folders.set({ list }));
session.onIdentity(({ phase }) => {
  folders.set({ list: null });
  if (phase === 'signedIn') void readFolders();
});
if (session.get().phase === 'signedIn') void readFolders();

type FolderOfProject = LocalRunnerBindingSummary & { projectId: string };
export const isOfProject = (folder: LocalRunnerBindingSummary): folder is FolderOfProject => folder.projectId !== null;

export const folderName = ({ displayPath }: Pick<LocalRunnerBindingSummary, 'displayPath'>): string =>
  displayPath.split(/[\\/]/).findLast(Boolean) ?? displayPath;

/** A folder that the person picks becomes one of the assistant's too. Gives its project. */
export async function pickFolder(): Promise<string | Refusal> {
  const bound = await ask(operationAnswer(api.localRunner.bindFolder()));
  if (isRefusal(bound)) return bound;
  return bound.binding.projectId ?? { success: false, code: bound.binding.coreRegistration.code ?? 'binding_failed' };
}

const OTHER = 'other';
const LISTED = 10;
const LABEL_CHARS = 80;

/** Asks by a menu of the system. Null when the person chose none, and a refusal when a new one could not be added. */
export async function chooseFolder(): Promise<string | Refusal | null> {
  const known = (await readFolders()).filter(isOfProject);
  if (known.length === 0) return pickFolder();
  const items = [
    ...known
      .slice(0, LISTED)
      .map(({ rootId, displayPath }) => ({ id: rootId, label: displayPath.slice(-LABEL_CHARS) })),
    { id: OTHER, label: textIn(folderWords.another, settings.get().language), separatorBefore: true },
  ];
  const chosen = await ask(api.contextMenu.popup(items));
  return chosen === OTHER ? pickFolder() : (known.find(({ rootId }) => rootId === chosen)?.projectId ?? null);
}

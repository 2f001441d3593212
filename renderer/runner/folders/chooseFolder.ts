/** The folders of this computer outside of its pages: their names, and which one the person means. */
import { text } from '../../../shared/reading/values.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { keptValues } from '../../state/kept.ts';
import { conversations, session, settings } from '../../state/stores.ts';
import { textIn } from '../../words/useWords.ts';
import { folderWords } from './folderWords.ts';

interface Folders {
  /** Null until they were read. */
  list: readonly LocalRunnerBindingSummary[] | null;
  /** The project whose folder the person chose last. */
  chosen: string | null;
}
export const folders = createStore<Folders>({ list: null, chosen: null });
const take = (list: readonly LocalRunnerBindingSummary[]) => folders.set(held => ({ ...held, list }));

async function readFolders() {
  const list = await ask(api.localRunner.listBindings());
  if (!isRefusal(list)) take(list);
  return folders.get().list ?? [];
}
api.localRunner.onBindings(take);

let keptAs = '';
session.onSignedIn(account => {
  keptAs = `folder.${account}`;
  folders.set(held => ({ ...held, chosen: keptValues.read(keptAs, text(512)) ?? null }));
  void readFolders();
});

function choose(projectId: string) {
  folders.set(held => ({ ...held, chosen: projectId }));
  keptValues.write(keptAs, projectId);
  return projectId;
}

type FolderOfProject = LocalRunnerBindingSummary & { projectId: string };
export const isOfProject = (folder: LocalRunnerBindingSummary): folder is FolderOfProject => folder.projectId !== null;

/** The person closed a box of the system: nothing has to be told. */
export const isDeclined = (refusal: Refusal | null): boolean =>
  ['cancelled', 'policy_native_dialog_cancelled'].includes(refusal?.code ?? '');

export const projectOfChat = (chat: string | null) => conversations.find(chat)?.projectId ?? null;

/** The project of the chat if it has a folder here, else the one whose folder was chosen last, else any. */
function withFolder(chat: string | null, { list, chosen }: Folders): string | null {
  const all = (list ?? []).filter(isOfProject).map(({ projectId }) => projectId);
  return [projectOfChat(chat), chosen].find(id => id !== null && all.includes(id)) ?? all[0] ?? null;
}
/** That of the chat may also lie at Core, or on another computer. */
const projectBeside = (chat: string | null, held: Folders) => projectOfChat(chat) ?? withFolder(chat, held);

export function useProjectBeside(chat: string | null) {
  const own = useStore(conversations, () => projectOfChat(chat));
  return { own, projectId: useStore(folders, held => projectBeside(chat, held)) };
}

export async function folderBeside(chat: string | null): Promise<string | null> {
  if (!folders.get().list) await readFolders();
  return withFolder(chat, folders.get());
}

/** For a view of a project that is opened beside a chat. */
export const besideRef = async (chat: string | null, projectId?: string) => ({
  projectId: projectId ?? projectOfChat(chat) ?? (await folderBeside(chat)),
});

/** The system's box says what the button says. */
export const bindFolder = () =>
  api.localRunner.bindFolder({ title: textIn(folderWords.add, settings.get().language).replace('…', '') });

/** A folder that the person picks becomes one of the assistant's too. Gives its project. */
export async function pickFolder(): Promise<string | Refusal> {
  const bound = await ask(operationAnswer(bindFolder()));
  if (isRefusal(bound)) return bound;
  const { projectId, coreRegistration } = bound.binding;
  return projectId === null ? { success: false, code: coreRegistration.code ?? 'binding_failed' } : choose(projectId);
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
  if (chosen === OTHER) return pickFolder();
  const folder = known.find(({ rootId }) => rootId === chosen);
  return folder ? choose(folder.projectId) : null;
}

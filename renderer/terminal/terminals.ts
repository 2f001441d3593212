/** The terminals that this window shows: which folder each is in, who may write, and whether it has ended. */
import { optional, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import type { TerminalExit, TerminalHand } from '../../window-contract/terminal/localTerminalContracts.ts';
import { bringView, chatOf, openHome, openView, panes } from '../page/openView.ts';
import { chooseFolder, folderBeside, isOfProject } from '../runner/folders/chooseFolder.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';

export const TERMINAL = 'terminal';

const readRef = record({
  projectId: optional(text(200)),
  sessionId: optional(text(100)),
  folder: optional(text(300)),
  /** Why there is none. */
  refused: optional(text(100)),
});
export type TerminalRef = NonNullable<ReturnType<typeof readRef>>;
export const terminalRef = (ref: unknown): TerminalRef => readRef(ref) ?? {};

interface Known {
  hand?: TerminalHand;
  exit?: TerminalExit | null;
}
export const terminals = createStore<Readonly<Record<string, Known>>>({});
export const note = (sessionId: string, known: Known) =>
  terminals.set(held => ({ ...held, [sessionId]: { ...held[sessionId], ...known } }));

/** Of one from before the application was started. */
const UNKNOWN_EXIT = { code: null, signal: null };

/** A page that was loaded anew knows nothing of its terminals. */
export async function lookAt(sessionId: string) {
  const answer = await ask(api.localTerminal.replay(sessionId));
  if (!isRefusal(answer)) note(sessionId, { exit: answer.session.exit });
  else if (answer.code === 'terminal_session_not_found') note(sessionId, { exit: UNKNOWN_EXIT });
  return isRefusal(answer) ? answer : answer.session;
}

/** Whoever presses the tab of one writes there only if it still runs: that is known before. */
function lookAtTabs() {
  for (const { kind, ref } of [...panes.get().values()].flatMap(({ tabs }) => tabs)) {
    const { projectId, sessionId } = terminalRef(ref);
    if (kind !== TERMINAL || !projectId || !sessionId || terminals.get()[sessionId]) continue;
    note(sessionId, {});
    void lookForExit(projectId, sessionId);
  }
}
async function lookForExit(projectId: string, sessionId: string) {
  const listed = await ask(api.localTerminal.list(projectId));
  if (isRefusal(listed)) return;
  const found = listed.find(one => one.sessionId === sessionId);
  note(sessionId, { exit: found ? found.exit : UNKNOWN_EXIT });
}

const isInTab = (sessionId: string) =>
  [...panes.get().values()].some(({ tabs }) =>
    tabs.some(({ kind, ref }) => kind === TERMINAL && terminalRef(ref).sessionId === sessionId),
  );

async function hiddenTerminal(projectId: string): Promise<TerminalRef | undefined> {
  const listed = await ask(api.localTerminal.list(projectId));
  const left = isRefusal(listed) ? undefined : listed.find(one => !one.exit && !isInTab(one.sessionId));
  return left && { projectId, sessionId: left.sessionId, folder: left.folderName };
}

/** The view of a new terminal, or of the reason why there is none. */
export async function openTerminal(projectId: string): Promise<TerminalRef> {
  const opened = await ask(api.localTerminal.open({ projectId }));
  if (isRefusal(opened)) {
    // One whose tab has gone, such as with its chat, would otherwise stay out of reach.
    const left = opened.code === 'terminal_session_limit' ? await hiddenTerminal(projectId) : undefined;
    return left ?? { projectId, refused: opened.code ?? 'terminal_spawn_failed' };
  }
  const { sessionId, folderName } = opened.session;
  return { projectId, sessionId, folder: folderName };
}

/** The project of the chat, else the one whose folder the person chooses. Undefined while there is no folder at all. */
async function projectFor(chat: string | null): Promise<string | null | undefined> {
  const listed = await ask(api.localRunner.listBindings());
  const folders = isRefusal(listed) ? [] : listed.filter(isOfProject);
  const own = conversations.find(chat)?.projectId;
  if (folders.some(({ projectId }) => projectId === own)) return own ?? null;
  if (folders.length === 0) return undefined;
  const chosen = await chooseFolder();
  return isRefusal(chosen) ? null : chosen;
}

/** For “+”: in the folder of the chat, else in the one that was chosen last. */
export async function newTerminal(chat: string | null, projectId?: string): Promise<TerminalRef> {
  const of = projectId ?? (await folderBeside(chat));
  return of === null ? {} : openTerminal(of);
}

/** Puts a proposed command on a prompt, once the person has agreed in a box of the system. Return then runs it. */
export async function placeCommand(of: { command: string; cwd: string }, chat: string | null) {
  const from = openHome();
  const projectId = await projectFor(chat);
  if (projectId === null) return;
  if (projectId === undefined) return openView(TERMINAL, {}, from);
  const placed = await ask(api.localTerminal.runCommand({ projectId, ...of }));
  if (isRefusal(placed)) {
    if (placed.code === 'terminal_run_cancelled') return;
    return openView(TERMINAL, { projectId, refused: placed.code ?? 'terminal_spawn_failed' }, from);
  }
  openView(TERMINAL, await refOf(projectId, placed.sessionId), from);
}

async function refOf(projectId: string, sessionId: string): Promise<TerminalRef> {
  const found = await ask(api.localTerminal.list(projectId));
  const folder = isRefusal(found) ? undefined : found.find(one => one.sessionId === sessionId)?.folderName;
  return { projectId, sessionId, ...(folder && { folder }) };
}

/** The tab stays where it is and shows something else. */
export function changeTerminal(from: unknown, to: TerminalRef) {
  for (const home of panes.get().keys()) panes.change(home, TERMINAL, from, to);
}

/** The assistant works in a terminal: it is shown beside the chat for which it does so. */
async function bring(projectId: string, sessionId: string) {
  if (isInTab(sessionId)) return;
  const { list, running } = conversations.get();
  const works = list?.filter(({ id }) => running.has(id)) ?? [];
  const chat = (works.find(one => one.projectId === projectId) ?? works[0])?.id ?? chatOf(openHome());
  if (!chat) return;
  bringView(TERMINAL, await refOf(projectId, sessionId), { chat, runId: sessionId });
}

api.localTerminal.onHand(({ sessionId, hand }) => note(sessionId, { hand }));
api.localTerminal.onExit(({ sessionId, code, signal }) => note(sessionId, { exit: { code, signal } }));
api.localTerminal.onShow(({ projectId, sessionId }) => void bring(projectId, sessionId));
panes.subscribe(lookAtTabs);
lookAtTabs();

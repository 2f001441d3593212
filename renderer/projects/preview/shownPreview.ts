/** The page that the one preview view shows, and how it came there. */
import { sanitizeLocalPreviewFact } from '../../../core-contracts/runner/runs/previewFact.ts';
import { orNull, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import type { LocalRunnerPreviewState } from '../../../window-contract/requests/runner/runnerRuns.ts';
import { bringView, leavePane } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import { chats } from '../../runner/approvals/approvals.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { folderOf } from '../source/source.ts';

const { localRunner } = api;

interface Shown extends LocalRunnerPreviewState {
  /** A program of the project serves it: the person's own browser can show it too. */
  isProgram: boolean;
}
const NONE: Shown = { status: 'idle', previewId: null, code: null, isProgram: false };
export const shownPreview = createStore(NONE);
localRunner.onPreviewState(({ escape: isLeft, ...state }) => {
  if (isLeft) return leavePane();
  shownPreview.set(({ isProgram }) => ({ ...state, isProgram: isProgram && state.status !== 'idle' }));
});

// What the assistant serves in its work is shown beside the chat.
localRunner.onAgent(async ({ preview: told }) => {
  const preview = sanitizeLocalPreviewFact(told);
  if (preview?.phase !== 'ready' || preview.source === 'user' || preview.runId === null) return;
  const { previewId, projectId, rootId, runId } = preview;
  const chat = await chats.chatOf({ runId, rootId });
  if (chat !== null) bringView('preview', { projectId, rootId, previewId }, { chat, runId });
});

const readRef = record({ previewId: orNull(text(512)), link: orNull(text(2_048)) });
/** The link that is shown, if one is. */
let shownLink: { url: string; previewId: string } | null = null;

/** What the tab in sight names, or the last one that was: it has the one view. */
let wanted: unknown = null;

/** Its tab was closed. The page of another one stays. */
export function closePreview(ref: unknown): void {
  if (wanted !== null && wanted !== ref) return;
  wanted = null;
  shownPreview.set(NONE);
  void ask(localRunner.closePreview());
}

async function show(ref: unknown, previewId: string, isProgram: boolean): Promise<LocalRunnerPreviewState | Refusal> {
  const now = shownPreview.get();
  // The person has gone on to another tab, or closed this one. Seen again, it asks anew.
  if (wanted !== ref) return now;
  // It was only out of sight: its page stays as it was left.
  if (now.previewId === previewId && now.status === 'open') return now;
  const opened = await ask(operationAnswer(localRunner.openPreview(previewId)));
  if (!isRefusal(opened) && wanted === ref) shownPreview.set(held => ({ ...held, isProgram }));
  return opened;
}

export const linkOf = (ref: unknown): string | null => readRef(ref)?.link ?? null;

/** Its program starts anew, perhaps on another port. */
export async function restartPreview(previewId: string): Promise<void> {
  const ref = wanted;
  const restarted = await ask(operationAnswer(localRunner.restartPreview(previewId)));
  const code = isRefusal(restarted) ? (restarted.code ?? null) : restarted.restarted ? null : 'preview_restart_failed';
  if (wanted !== ref) return;
  if (code === null) await ask(localRunner.openPreview(previewId));
  else shownPreview.set(held => ({ ...held, status: 'error', code }));
}

const NO_FOLDER: Refusal = { success: false, code: 'no_folder' };

/** Opens what a tab names; else what a program of its project serves; else the files of its folder. */
export async function openPreview(ref: unknown): Promise<LocalRunnerPreviewState | Refusal> {
  wanted = ref;
  const { previewId: named = null } = readRef(ref) ?? {};
  const link = linkOf(ref);
  if (link !== null) {
    if (shownLink?.url === link && shownPreview.get().previewId === shownLink.previewId) {
      return show(ref, shownLink.previewId, true);
    }
    const found = await ask(operationAnswer(localRunner.openLinkPreview(link)));
    if (isRefusal(found)) return found;
    shownLink = { url: link, previewId: found.previewId };
    return show(ref, found.previewId, found.kind === 'dev_server');
  }
  const folders = await ask(localRunner.listBindings());
  if (isRefusal(folders)) return folders;
  const folder = folderOf(folders, ref);
  const served = await ask(operationAnswer(localRunner.listPreviews()));
  // What Core serves needs nothing of this computer, where the Runner may not even exist.
  if (isRefusal(served)) return folder || named !== null ? served : NO_FOLDER;
  const running =
    served.find(one => one.previewId === named) ??
    served.findLast(one => one.kind === 'dev_server' && one.rootId === folder?.rootId);
  if (running) return show(ref, running.previewId, running.kind === 'dev_server');
  if (!folder) return NO_FOLDER;
  if (folder.workspaceBindingId === null) return { success: false, code: 'preview_binding_not_found' };
  const started = await ask(operationAnswer(localRunner.startPreviewForBinding(folder.workspaceBindingId)));
  if (!isRefusal(started)) {
    if (started.ready?.status === 404) return { success: false, code: 'preview_page_missing' };
    return show(ref, started.previewId, false);
  }
  // An older Runner serves the files of a run only.
  const runs =
    started.code === 'runner_method_unsupported' &&
    (await ask(operationAnswer(localRunner.listAgentRuns(folder.rootId))));
  const [newest] = runs && !isRefusal(runs) ? runs : [];
  const ofRun = newest && (await ask(operationAnswer(localRunner.startStaticPreview(newest.runId))));
  return !ofRun || isRefusal(ofRun) ? started : show(ref, ofRun.previewId, false);
}

/** Web pages that the assistant is writing. Each comes into the pane by itself, and gives way to its finished version. */
import type { AssistantWebpageDraftReferenceV1 } from '../../core-contracts/assistant-run/webpageDraft.ts';
import { orNull, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import type { WindowMessage } from '../../window-contract/requests/chat.ts';
import { shownArtifactOf } from '../artifacts/shownArtifact.ts';
import { bringView, panes } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { closeDraft, writtenPage } from './shownPreview.ts';

/** The kind of its view, whose ref names the run. */
export const WRITTEN_PAGE = 'written-page';
export const runOf = orNull(record({ runId: text(512) }));

export interface PageBeingWritten {
  chat: string;
  runId: string;
  /** The newest state that Core keeps of it. */
  reference: AssistantWebpageDraftReferenceV1;
  /** `written`: its run has ended well, and the finished page may still come. `left`: it will not. */
  phase: 'writing' | 'written' | 'left';
}

/** By run. */
export const pagesBeingWritten = createStore<ReadonlyMap<string, PageBeingWritten>>(new Map());
/** The finished page that the last state of a draft stands in for until it is there. */
export const standIn = createStore<{ of: { runId: string; draftId: string; artifactId: string } | null }>({ of: null });

const put = (page: PageBeingWritten) => pagesBeingWritten.set(held => new Map(held).set(page.runId, page));
const forget = (runId: string) => pagesBeingWritten.set(held => new Map([...held].filter(([id]) => id !== runId)));

api.on('chat:webpageDraftLive', ({ sessionId: chat, live: { runId, reference } }) => {
  if (!reference) return;
  const isNew = !pagesBeingWritten.get().has(runId);
  put({ chat, runId, reference, phase: 'writing' });
  if (isNew) bringView(WRITTEN_PAGE, { runId }, { chat, runId });
});

function finish({ message: { runId, assistantArtifact } }: { message: WindowMessage }) {
  const page = runId ? pagesBeingWritten.get().get(runId) : undefined;
  const artifact = page && shownArtifactOf(assistantArtifact);
  if (!artifact) return;
  const { draftId } = page.reference;
  if (writtenPage.shown.get().now?.runId === page.runId) {
    standIn.set({ of: { runId: page.runId, draftId, artifactId: artifact.artifactId } });
  }
  panes.become({ kind: WRITTEN_PAGE, ref: { runId: page.runId } }, { kind: 'artifact', ref: artifact });
  forget(page.runId);
}
api.on('chat:complete', finish);
api.on('conversation:artifact', finish);
api.on('chat:terminal', ({ runId, type }) => {
  const page = pagesBeingWritten.get().get(runId);
  if (page) put({ ...page, phase: type === 'run_succeeded' ? 'written' : 'left' });
});

/** The finished page is in sight, or will not be. */
export function endStandIn(): void {
  const { of: held } = standIn.get();
  if (!held) return;
  standIn.set({ of: null });
  closeDraft({ mode: 'draft', runId: held.runId, draftId: held.draftId });
}

export function closeWrittenPage(ref: unknown): void {
  const page = pagesBeingWritten.get().get(runOf(ref)?.runId ?? '');
  if (page) closeDraft({ mode: 'draft', runId: page.runId, draftId: page.reference.draftId });
}

import { useEffect } from 'react';
import { InTools } from '../page/InTools.tsx';
import { dropView } from '../page/openView.ts';
import type { ViewProps } from '../page/slots.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { pagesBeingWritten, runOf, WRITTEN_PAGE } from './pagesBeingWritten.ts';
import { securePreviewWords } from './previewWords.ts';
import { SecurePreview } from './SecurePreview.tsx';
import { writtenPage } from './shownPreview.ts';

/** The attempt that the preview was opened for: a new one begins the page anew. */
let launched = '';

/** A page while the assistant writes it. */
export function WrittenPage({ of }: ViewProps) {
  const t = useWords(securePreviewWords);
  const runId = runOf(of)?.runId ?? '';
  const page = useStore(pagesBeingWritten, all => all.get(runId) ?? null);
  // Left from before a restart. If it is still being written, its next words bring it back.
  useEffect(() => {
    if (!page) dropView(WRITTEN_PAGE, of);
  }, [page, of]);
  if (!page) return null;
  const { chat: conversationId, reference, phase } = page;
  const about = `${runId} ${reference.draftId} ${reference.attemptGeneration}`;
  return (
    <div className="WrittenPage">
      <InTools>
        <span className="WrittenPage-state" role="status" data-left={phase === 'left' || undefined}>
          {phase !== 'written' && t[phase]}
        </span>
      </InTools>
      <SecurePreview
        about={about}
        view={writtenPage}
        isIts={state => state.runId === runId && launched === about}
        launch={() => {
          launched = about;
          const motion = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'reduced' : 'full';
          return api.preview.desktopDraftLaunch({ runId, conversationId, reference: { ...reference }, motion });
        }}
      />
    </div>
  );
}

import type { ReactNode } from 'react';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { type AskedAnswer, useAnswer } from '../page/useAnswer.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { isRefusal, type Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { type Text, useText, useWords } from '../words/useWords.ts';
import type { createShownViewer } from './shownViewer.ts';

type ViewerState = { viewId: string | null; status: string; code?: string | null };
type ShownViewer<State extends ViewerState> = ReturnType<typeof createShownViewer<State>>;

export interface ViewerProps<Source> {
  /** Names what is shown, of letters, digits and `_ . : -`. Another one is opened anew. */
  viewId: string;
  title: string;
  source(): Promise<Source | Refusal>;
}

/** What the viewer shows of this, opened as soon as it is known where that lies. */
export function useOpenedSource<State extends ViewerState, Source extends object>(
  viewer: ShownViewer<State>,
  { viewId, source }: Pick<ViewerProps<Source>, 'viewId' | 'source'>,
  open: (source: Source) => Promise<unknown>,
) {
  const now = useStore(viewer.shown, held => held.now);
  // One that was only out of sight stays as it was left.
  const opened = useAnswer(async () => {
    if (viewer.isOpen(viewId)) return true;
    const isWanted = viewer.begin(viewId);
    const named = await source();
    if (isRefusal(named)) return named;
    if (!isWanted()) return true;
    // It takes the place of what was there.
    viewer.shown.set({ now: null });
    await open(named);
    return true;
  }, viewId);
  const shown = now?.viewId === viewId ? now : null;
  return { shown, isOpen: shown?.status === 'open', opened };
}

export interface ViewerBodyProps {
  /** Under which the main process offers its view. */
  id: string;
  viewer: Pick<ShownViewer<never>, 'place' | 'enter'>;
  of: { shown: ViewerState | null; isOpen: boolean; opened: AskedAnswer<unknown> };
  words: Readonly<Record<'enter' | 'hidden' | 'closed' | 'open' | 'failed', { zh: string; en: string }>>;
  /** By code. */
  problems: Readonly<Partial<Record<string, Text>>>;
}

/** The place of the view; without one, in words why, and the way to open it again. */
export function ViewerBody({ id, viewer, of: { shown, isOpen, opened }, words, problems }: ViewerBodyProps): ReactNode {
  const t = useWords(words);
  const say = useText();
  if (isOpen || opened.isAsking) {
    return (
      <>
        {isOpen && (
          <Button size="small" className="PictureFrame-enter" onClick={viewer.enter}>
            {t.enter}
          </Button>
        )}
        <div className="PictureFrame-place">
          <div className="PictureFrame-behind" aria-hidden={isOpen}>
            {isOpen ? t.hidden : <Spinner />}
          </div>
          <ViewPlace id={id} place={viewer.place} />
        </div>
      </>
    );
  }
  const code = shown?.status === 'error' ? (shown.code ?? null) : (opened.refusal?.code ?? null);
  const isClosed = code === null && !opened.refusal;
  const known = problems[code ?? ''];
  return (
    <div className="PictureFrame-words">
      <Notice
        kind={isClosed ? 'info' : 'warning'}
        code={known ? null : code}
        action={
          <Button size="small" onClick={opened.again}>
            {t.open}
          </Button>
        }
      >
        {isClosed ? t.closed : known ? say(known) : t.failed}
      </Notice>
    </div>
  );
}

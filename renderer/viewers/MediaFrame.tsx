import type { IsolatedMediaSource } from '../../window-contract/viewers/isolatedMedia.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { api, isRefusal, type Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { mediaProblems, mediaWords } from './mediaWords.ts';
import './PictureFrame.css';
import { players } from './shownMedia.ts';

export interface MediaFrameProps {
  /** Names what is played, of letters, digits and `_ . : -`. Another one is opened anew. */
  viewId: string;
  title: string;
  source(): Promise<IsolatedMediaSource | Refusal>;
}

/** Sound or a film beside the chat, in a view of its own with the engine's own controls. */
export function MediaFrame({ viewId, title, source }: MediaFrameProps) {
  const t = useWords(mediaWords);
  const say = useText();
  const held = useStore(players.shown, ({ now }) => now);
  const shown = held?.viewId === viewId ? held : null;
  // One that was only out of sight plays on.
  const opened = useAnswer(async () => {
    if (players.isOpen(viewId)) return true;
    const isWanted = players.begin(viewId);
    const named = await source();
    if (isRefusal(named)) return named;
    if (!isWanted()) return true;
    await api.isolatedMedia.open({ viewId, source: named, title });
    return true;
  }, viewId);
  const isOpen = shown?.status === 'open';
  const code = shown?.status === 'error' ? shown.code : (opened.refusal?.code ?? null);
  const known = mediaProblems[code ?? ''];
  const isClosed = code === null && !opened.refusal;
  if (isOpen || opened.isAsking) {
    return (
      <div className="PictureFrame">
        <div className="PictureFrame-place">
          <div className="PictureFrame-behind">{isOpen ? t.hidden : <Spinner />}</div>
          <ViewPlace id="media" place={players.place} />
        </div>
      </div>
    );
  }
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
        {isClosed ? t.closed : known ? say(known) : t.notPlayed}
      </Notice>
    </div>
  );
}

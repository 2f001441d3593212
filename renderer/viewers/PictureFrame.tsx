import type { ReactNode } from 'react';
import type { IsolatedImageSource, IsolatedImageZoomRequest } from '../../window-contract/viewers/isolatedImage.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { MinusIcon, PlusIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { api, ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import './PictureFrame.css';
import { pictureProblems, pictureWords } from './pictureWords.ts';
import { pictures } from './shownPicture.ts';

export interface PictureFrameProps {
  /** Names what is shown, of letters, digits and `_ . : -`. Another one is opened anew. */
  viewId: string;
  title: string;
  source(): Promise<IsolatedImageSource | Refusal>;
  /** What else can be done with it, at the end of its tools. */
  children?: ReactNode;
}

/** A picture of others beside the chat. It is decoded in a view of its own, which lies over its place. */
export function PictureFrame({ viewId, title, source, children }: PictureFrameProps) {
  const t = useWords(pictureWords);
  const say = useText();
  const held = useStore(pictures.shown, ({ now }) => now);
  const shown = held?.viewId === viewId ? held : null;
  // One that was only out of sight stays as it was left.
  const opened = useAnswer(async () => {
    if (pictures.isOpen(viewId)) return true;
    const isWanted = pictures.begin(viewId);
    const named = await source();
    if (isRefusal(named)) return named;
    if (!isWanted()) return true;
    await api.isolatedImage.open({ viewId, source: named, title, brokenText: t.broken });
    return true;
  }, viewId);
  const isOpen = shown?.status === 'open';
  const zoom = (request: IsolatedImageZoomRequest) => () => void ask(api.isolatedImage.zoom(request));
  const { image, zoom: scale = 'fit' } = shown ?? {};

  const code = shown?.status === 'error' ? shown.code : (opened.refusal?.code ?? null);
  const known = pictureProblems[code ?? ''];
  const isClosed = code === null && !opened.refusal;
  return (
    <div className="PictureFrame">
      <div className="PictureFrame-tools" role="toolbar" aria-label={title}>
        <Button size="small" disabled={!isOpen} aria-pressed={scale === 'fit'} onClick={zoom('fit')}>
          {t.fit}
        </Button>
        <Button size="small" disabled={!isOpen} aria-pressed={scale === 1} onClick={zoom('actual')}>
          {t.actual}
        </Button>
        <IconButton isByView size="small" icon={MinusIcon} label={t.zoomOut} disabled={!isOpen} onClick={zoom('out')} />
        <output>{isOpen && scale !== 'fit' && `${Math.round(scale * 100)} %`}</output>
        <IconButton isByView size="small" icon={PlusIcon} label={t.zoomIn} disabled={!isOpen} onClick={zoom('in')} />
        {children}
        {image && (
          <small>
            {`${image.width} × ${image.height}`}
            {image.declaredMismatch && ` · ${t.otherKind(image.mimeType.slice('image/'.length).toUpperCase())}`}
          </small>
        )}
      </div>
      {isOpen || opened.isAsking ? (
        <div className="PictureFrame-place">
          <div className="PictureFrame-behind">{isOpen ? t.hidden : <Spinner />}</div>
          <ViewPlace id="picture" place={pictures.place} />
        </div>
      ) : (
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
            {isClosed ? t.closed : known ? say(known) : t.notShown}
          </Notice>
        </div>
      )}
    </div>
  );
}

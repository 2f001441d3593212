import type { ReactNode } from 'react';
import type {
  AttachedImage,
  IsolatedImageSource,
  IsolatedImageZoomRequest,
} from '../../window-contract/viewers/isolatedImage.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { MinusIcon, PlusIcon } from '../design/icons.tsx';
import { api, ask } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import './PictureFrame.css';
import { pictureProblems, pictureWords } from './pictureWords.ts';
import { pictures } from './shownPicture.ts';
import { useOpenedSource, ViewerBody, type ViewerProps } from './ViewerBody.tsx';

export interface PictureFrameProps extends ViewerProps<IsolatedImageSource | AttachedImage> {
  /** What else can be done with it, at the end of its tools. */
  children?: ReactNode;
}

/** A picture of others beside the chat. It is decoded in a view of its own, which lies over its place. */
export function PictureFrame({ viewId, title, source, children }: PictureFrameProps) {
  const t = useWords(pictureWords);
  const of = useOpenedSource(pictures, { viewId, source }, named => {
    const asked = { viewId, title, brokenText: t.broken };
    return 'kind' in named
      ? api.isolatedImage.open({ ...asked, source: named })
      : api.isolatedImage.openAttached(asked, named);
  });
  const { shown, isOpen } = of;
  const zoom = (request: IsolatedImageZoomRequest) => () => void ask(api.isolatedImage.zoom(request));
  const { image, zoom: scale = 'fit' } = shown ?? {};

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
      <ViewerBody id="picture" viewer={pictures} of={of} words={pictureWords} problems={pictureProblems} />
    </div>
  );
}

import type { ReactNode } from 'react';
import type {
  AttachedImage,
  IsolatedImageSource,
  IsolatedImageZoomRequest,
} from '../../window-contract/viewers/isolatedImage.ts';
import { IconButton } from '../design/IconButton.tsx';
import { MinusIcon, PlusIcon } from '../design/icons.tsx';
import { chooseInMenu, PaneMenu } from '../page/InTools.tsx';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './PictureFrame.css';
import { pictureProblems, pictureWords } from './pictureWords.ts';
import { pictures } from './shownPicture.ts';
import { useOpenedSource, ViewerBody, type ViewerProps } from './ViewerBody.tsx';

export type PictureProps = ViewerProps<IsolatedImageSource | AttachedImage>;

/** A picture of others beside the chat. It is decoded in a view of its own, which lies over its place. */
export function Picture({ viewId, title, source }: PictureProps) {
  const t = useWords(pictureWords);
  const of = useOpenedSource(pictures, { viewId, source }, named => {
    const asked = { viewId, title, brokenText: t.broken };
    return 'kind' in named
      ? api.isolatedImage.open({ ...asked, source: named })
      : api.isolatedImage.openAttached(asked, named);
  });
  return (
    <div className="PictureFrame">
      <ViewerBody id="picture" viewer={pictures} of={of} words={pictureWords} problems={pictureProblems} />
    </div>
  );
}

/** How large it is drawn. */
export function PictureTools({ viewId }: { viewId: string }) {
  const t = useWords(pictureWords);
  const shown = useStore(pictures.shown, ({ now }) => (now?.viewId === viewId && now.status === 'open' ? now : null));
  const isOpen = shown !== null;
  const { image, zoom: scale = 'fit' } = shown ?? {};
  const zoom = (request: IsolatedImageZoomRequest) => void ask(api.isolatedImage.zoom(request));
  async function choose() {
    const items = (['fit', 'actual'] as const).map(id => {
      const isSo = scale === (id === 'fit' ? 'fit' : 1);
      return { id, label: `${isSo ? '✓ ' : ''}${t[id]}`, enabled: isOpen };
    });
    const chosen = await chooseInMenu(items);
    if (chosen === 'fit' || chosen === 'actual') zoom(chosen);
  }
  return (
    <>
      <IconButton
        isByView
        size="small"
        icon={MinusIcon}
        label={t.zoomOut}
        disabled={!isOpen}
        onClick={() => zoom('out')}
      />
      <IconButton
        isByView
        size="small"
        icon={PlusIcon}
        label={t.zoomIn}
        disabled={!isOpen}
        onClick={() => zoom('in')}
      />
      {/* After what is pressed again and again: its words change with that. */}
      <PaneMenu title={t.scale} onOpen={() => void choose()}>
        {scale === 'fit' ? t.fit : `${Math.round(scale * 100)} %`}
      </PaneMenu>
      {image && (
        <small className="PictureFrame-facts">
          {`${image.width} × ${image.height}`}
          {image.declaredMismatch && ` · ${t.otherKind(image.mimeType.slice('image/'.length).toUpperCase())}`}
        </small>
      )}
    </>
  );
}

interface PictureFrameProps extends PictureProps {
  /** What else can be done with it. */
  children?: ReactNode;
}

/** With its tools above it, where it is all that a view shows. */
export const PictureFrame = ({ children, ...picture }: PictureFrameProps) => (
  <div className="PictureFrame">
    <div className="PictureFrame-tools" role="toolbar" aria-label={picture.title}>
      <PictureTools viewId={picture.viewId} />
      <div className="PictureFrame-rest">{children}</div>
    </div>
    <Picture {...picture} />
  </div>
);

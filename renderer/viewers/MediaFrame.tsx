import type { ReactNode } from 'react';
import type { IsolatedMediaSource } from '../../window-contract/viewers/isolatedMedia.ts';
import { api } from '../state/bridge.ts';
import { mediaProblems, mediaWords } from './mediaWords.ts';
import './PictureFrame.css';
import { players } from './shownMedia.ts';
import { useOpenedSource, ViewerBody, type ViewerProps } from './ViewerBody.tsx';

interface MediaFrameProps extends ViewerProps<IsolatedMediaSource> {
  /** Tools above the player, which has its own for all else. */
  children?: ReactNode;
}

/** Sound or a film beside the chat, in a view of its own with the engine's own controls. */
export function MediaFrame({ viewId, title, source, children }: MediaFrameProps) {
  const of = useOpenedSource(players, { viewId, source }, named =>
    api.isolatedMedia.open({ viewId, source: named, title }),
  );
  return (
    <div className="PictureFrame">
      {children && (
        <div className="PictureFrame-tools" role="toolbar" aria-label={title}>
          {children}
        </div>
      )}
      <ViewerBody id="media" viewer={players} of={of} words={mediaWords} problems={mediaProblems} />
    </div>
  );
}

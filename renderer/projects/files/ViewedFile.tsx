import { useLayoutEffect } from 'react';
import { isolatedMediaFamilyOfName } from '../../../window-contract/viewers/isolatedMedia.ts';
import { Skeleton } from '../../design/Skeleton.tsx';
import { MediaFrame } from '../../viewers/MediaFrame.tsx';
import { PictureFrame } from '../../viewers/PictureFrame.tsx';
import type { ProjectSource } from '../source/source.ts';
import { useFollowedAnswer } from '../source/useFollowed.ts';
import { FileTools } from './FileTools.tsx';
import { showInViewer } from './inViewer.ts';

/** Some of these kinds are neither drawn nor played: the viewers say so. */
const PICTURE = /\.(?:png|jpe?g|gif|webp|avif|bmp|ico)$/i;
const OTHER_FILM = /\.(?:mov|avi|wmv)$/i;
export const isViewed = (path: string): boolean =>
  PICTURE.test(path) || OTHER_FILM.test(path) || isolatedMediaFamilyOfName(path) !== null;

/** The viewers know what they show by short names, and a path can be of any length and script. */
const numbers = new Map<string, number>();
function viewIdOf(...about: unknown[]): string {
  const key = JSON.stringify(about);
  const number = numbers.get(key) ?? numbers.size;
  numbers.set(key, number);
  return `file:${number}`;
}

interface ViewedFileProps {
  /** What its view was opened with. */
  of: unknown;
  source: ProjectSource;
  path: string;
  onDeleted(): void;
}

/** A picture, sound or film of a project. It is decoded in a view of its own, never in this page. */
export function ViewedFile({ of, source, path, onDeleted }: ViewedFileProps) {
  const isPicture = PICTURE.test(path);
  // For its revision alone. Of a picture only: the Runner would look through a whole film.
  const file = useFollowedAnswer(source, async () => (isPicture ? source.read(path, 'base64', 1) : null), path);
  const { answer, refusal } = file;
  // A picture that was made anew is opened anew. What plays goes on.
  const viewId = answer || refusal || !isPicture ? viewIdOf(source.id, path, answer?.revision) : null;
  useLayoutEffect(() => showInViewer(of, viewId), [of, viewId]);
  if (viewId === null) return <Skeleton lines={6} />;
  const Frame = isPicture ? PictureFrame : MediaFrame;
  const title = path.slice(path.lastIndexOf('/') + 1);
  return (
    <Frame key={viewId} viewId={viewId} title={title} source={() => source.viewed(path)}>
      {answer && <FileTools source={source} file={answer} onDeleted={onDeleted} />}
    </Frame>
  );
}

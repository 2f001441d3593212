import { useState } from 'react';
import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { IconButton } from '../design/IconButton.tsx';
import { ArrowLeftIcon, ArrowRightIcon } from '../design/icons.tsx';
import { PictureFrame } from '../viewers/PictureFrame.tsx';
import { pictureWords } from '../viewers/pictureWords.ts';
import { useWords } from '../words/useWords.ts';
import { picturesOf } from './artifactKinds.ts';

/** The pictures of a version, one at a time. */
export function ArtifactPicture({ artifact }: { artifact: ShownArtifact }) {
  const t = useWords(pictureWords);
  const [wanted, setAt] = useState(0);
  const pictures = picturesOf(artifact);
  const { length } = pictures;
  const at = Math.min(wanted, length - 1);
  const { file, viewId } = pictures[at]!;
  const { artifactId, artifactVersionId, title } = artifact;
  const go = (by: number) => () => setAt((at + by + length) % length);
  return (
    <PictureFrame
      key={viewId}
      viewId={viewId}
      title={length > 1 ? file.filePath : title}
      source={async () => ({ kind: 'artifact', artifactId, artifactVersionId, ...file })}
    >
      {length > 1 && (
        <>
          <IconButton isByView size="small" icon={ArrowLeftIcon} label={t.previous} onClick={go(-1)} />
          <output>{`${at + 1} / ${length}`}</output>
          <IconButton isByView size="small" icon={ArrowRightIcon} label={t.next} onClick={go(1)} />
        </>
      )}
    </PictureFrame>
  );
}

import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { PictureFrame } from '../viewers/PictureFrame.tsx';
import { pictureWords } from '../viewers/pictureWords.ts';
import { useWords } from '../words/useWords.ts';
import { picturesOf } from './artifactKinds.ts';
import { useOneOf } from './useOneOf.tsx';

/** The pictures of a version, one at a time. */
export function ArtifactPicture({ artifact }: { artifact: ShownArtifact }) {
  const pictures = picturesOf(artifact);
  const [picture, others] = useOneOf(pictures, useWords(pictureWords));
  if (!picture) return null;
  const { file, viewId } = picture;
  const { artifactId, artifactVersionId, title } = artifact;
  return (
    <PictureFrame
      key={viewId}
      viewId={viewId}
      title={pictures.length > 1 ? file.filePath : title}
      source={async () => ({ kind: 'artifact', artifactId, artifactVersionId, ...file })}
    >
      {others}
    </PictureFrame>
  );
}

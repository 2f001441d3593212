import type { PreviewHostProps } from '../artifacts/previewHosts.ts';
import { Picture, PictureTools } from '../viewers/PictureFrame.tsx';
import { pictureWords } from '../viewers/pictureWords.ts';
import { useWords } from '../words/useWords.ts';
import { picturesOf } from './artifactKinds.ts';
import { oneOf, Steps } from './Steps.tsx';

/** The pictures of a version, one at a time. */
export function ArtifactPicture({ artifact, file: chosen }: PreviewHostProps) {
  const pictures = picturesOf(artifact);
  const picture = oneOf(pictures, chosen);
  if (!picture) return null;
  const { file, viewId } = picture;
  const { artifactId, artifactVersionId, title } = artifact;
  return (
    <Picture
      key={viewId}
      viewId={viewId}
      title={pictures.length > 1 ? file.filePath : title}
      source={async () => ({ kind: 'artifact', artifactId, artifactVersionId, ...file })}
    />
  );
}

export function ArtifactPictureTools({ artifact, file, onFile }: PreviewHostProps) {
  const t = useWords(pictureWords);
  const pictures = picturesOf(artifact);
  const picture = oneOf(pictures, file);
  return (
    picture && (
      <>
        <Steps all={pictures} file={file} onFile={onFile} words={t} />
        <PictureTools viewId={picture.viewId} />
      </>
    )
  );
}

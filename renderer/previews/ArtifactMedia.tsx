import type { PreviewHostProps } from '../artifacts/previewHosts.ts';
import { part } from '../page/answers.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { MediaFrame } from '../viewers/MediaFrame.tsx';
import { mediaWords } from '../viewers/mediaWords.ts';
import { useWords } from '../words/useWords.ts';
import { mediaOf } from './artifactKinds.ts';
import { oneOf, Steps } from './Steps.tsx';

/** The sounds and films of a version, one at a time. */
export function ArtifactMedia({ artifact, chat, file: chosen }: PreviewHostProps) {
  const media = oneOf(mediaOf(artifact), chosen);
  if (!media) return null;
  const { file, viewId } = media;
  const { artifactId, artifactVersionId, title } = artifact;
  const version = { artifactId, artifactVersionId };
  async function source() {
    if (chat !== null) {
      const condition = await part(api.conversation.artifactCondition(chat, version), it => it.condition);
      // Without an answer Core decides, which looks at its own records before it plays anything.
      if (!isRefusal(condition) && (condition.isBroken || condition.notReady !== null)) {
        return { success: false as const, code: 'media_strict_preview_required' };
      }
    }
    return { kind: 'artifact' as const, ...version, ...file, previewDelivered: true as const };
  }
  return <MediaFrame key={viewId} viewId={viewId} title={title} source={source} />;
}

export function ArtifactMediaTools({ artifact, file, onFile }: PreviewHostProps) {
  const t = useWords(mediaWords);
  const all = mediaOf(artifact);
  return (
    <>
      <Steps all={all} file={file} onFile={onFile} words={t} />
      {all.length > 1 && <small className="PictureFrame-facts">{oneOf(all, file)?.file.filePath}</small>}
    </>
  );
}

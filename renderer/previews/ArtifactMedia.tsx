import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { part } from '../page/answers.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { MediaFrame } from '../viewers/MediaFrame.tsx';
import { mediaWords } from '../viewers/mediaWords.ts';
import { useWords } from '../words/useWords.ts';
import { mediaOf } from './artifactKinds.ts';
import { useOneOf } from './useOneOf.tsx';

/** The sounds and films of a version, one at a time. */
export function ArtifactMedia({ artifact, chat }: { artifact: ShownArtifact; chat: string | null }) {
  const [media, others] = useOneOf(mediaOf(artifact), useWords(mediaWords));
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
  return (
    <MediaFrame key={viewId} viewId={viewId} title={title} source={source}>
      {others && (
        <>
          {others}
          <small>{file.filePath}</small>
        </>
      )}
    </MediaFrame>
  );
}

import { useEffect, useState } from 'react';
import type { PresentedAssistantArtifact } from '../../core-adapter/run-stream/presentMessage.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { picturesOf } from './artifactKinds.ts';
import './CardPicture.css';
import { mayDrawPictures } from './newPictures.ts';

/** Larger ones would take long to draw small. */
const MAX_BYTES = 20 * 1024 * 1024;

/** The picture that a reply brought, in its card. */
export default function CardPicture({ artifact }: { artifact: PresentedAssistantArtifact }) {
  const [url, setUrl] = useState<string | null>(null);
  const { artifactId, artifactVersionId } = artifact;
  const file = picturesOf(artifact)[0]?.file;
  const { filePath, byteLength = 0 } = file ?? {};
  useEffect(() => {
    let isShown = true;
    let made = '';
    async function draw() {
      if (filePath === undefined || byteLength > MAX_BYTES || !(await mayDrawPictures())) return;
      const media = await ask(api.assistantArtifact.readMedia({ artifactId, artifactVersionId, filePath, byteLength }));
      if (!isShown || isRefusal(media)) return;
      made = URL.createObjectURL(new Blob([media.bytes as Uint8Array<ArrayBuffer>], { type: media.mimeType }));
      setUrl(made);
    }
    void draw();
    return () => {
      isShown = false;
      URL.revokeObjectURL(made);
    };
  }, [artifactId, artifactVersionId, filePath, byteLength]);
  return url && <img className="CardPicture" src={url} alt="" onError={() => setUrl(null)} />;
}

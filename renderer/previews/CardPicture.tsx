import { useEffect, useState } from 'react';
import type { PresentedAssistantArtifact } from '../../core-adapter/run-stream/presentMessage.ts';
import { attachmentWords } from '../attachments/attachmentWords.ts';
import { openView } from '../page/openView.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { picturesOf } from './artifactKinds.ts';
import './CardPicture.css';

/** Larger ones would take long to draw small. */
const MAX_BYTES = 20 * 1024 * 1024;

/** Whether this window may draw pictures of others itself. It stays as the application was started. */
let mayDraw: Promise<boolean> | null = null;
const mayDrawPictures = () =>
  (mayDraw ??= ask(api.isolatedImage.inlinePolicy()).then(policy => !isRefusal(policy) && policy.inlineImages));

/** The picture that a reply brought, in its card. */
export default function CardPicture({ artifact }: { artifact: PresentedAssistantArtifact }) {
  const t = useWords(attachmentWords);
  const [url, setUrl] = useState<string | null>(null);
  const { artifactId, artifactVersionId, title, files } = artifact;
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
  if (!url) return null;
  return (
    <button
      type="button"
      className="CardPicture"
      aria-label={t.open(title)}
      onClick={() => openView('artifact', { artifactId, artifactVersionId, title, files })}
    >
      <img src={url} alt="" onError={() => setUrl(null)} />
    </button>
  );
}

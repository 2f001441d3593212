import { type ReactNode, useState } from 'react';
import { openView } from '../page/openView.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useWords } from '../words/useWords.ts';
import { attachmentWords } from './attachmentWords.ts';
import type { AttachedPicture } from './state/attachedPicture.ts';
import './SmallPicture.css';
import { pictureUrl } from './state/pictures.ts';

/** A picture in its place, which opens beside the chat. `otherwise` stands for one that can't be shown. */
export function SmallPicture({ picture, otherwise }: { picture: AttachedPicture; otherwise: ReactNode }) {
  const t = useWords(attachmentWords);
  const { answer: url, isAsking } = useAnswer(() => pictureUrl(picture), picture.attachmentId);
  const [isBroken, setBroken] = useState(false);
  if (isBroken || (!isAsking && url === null)) return otherwise;
  return (
    <button
      type="button"
      className="SmallPicture"
      aria-label={t.open(picture.name)}
      onClick={() => openView('attachmentPicture', picture)}
    >
      {url && <img src={url} alt="" onError={() => setBroken(true)} />}
    </button>
  );
}

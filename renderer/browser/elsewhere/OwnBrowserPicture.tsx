import { Answered } from '../../page/Answered.tsx';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { useStore } from '../../state/createStore.ts';
import { settings } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { latestFrame } from './asking.ts';
import { barWords } from './barWords.ts';
import './Elsewhere.css';
import { elsewhereWords } from './elsewhereWords.ts';

const LOOK_EVERY_MS = 2_000;

/** What VeskBrell saw last in the person's own browser. */
export function OwnBrowserPicture({ of }: ViewProps) {
  const t = useWords(elsewhereWords);
  const browser = useWords(barWords);
  const language = useStore(settings, held => held.language);
  const hostId = String(of);
  const frame = useAnswer(() => latestFrame(hostId), hostId);
  useLookAgain(frame, frame.answer !== null, LOOK_EVERY_MS);
  return (
    <div className="OwnBrowser">
      <Answered of={frame} lines={6}>
        {({ mimeType, data, title, url, capturedAt }) => {
          const name = title || url || browser.ownBrowser;
          const at = new Date(capturedAt).toLocaleTimeString(language, { timeStyle: 'medium' });
          if (data === '') return <p>{t.noPicture}</p>;
          return (
            <figure>
              <img src={`data:${mimeType};base64,${data}`} alt={name} />
              <figcaption>
                {name} · {t.seenAt(at)}
              </figcaption>
            </figure>
          );
        }}
      </Answered>
    </div>
  );
}

import { useWords } from '../../../words/useWords.ts';
import { componentWords } from './componentWords.ts';

/** Why nothing can be sent right now. */
export function SendNote({ isReady }: { isReady: boolean }) {
  const t = useWords(componentWords);
  return isReady ? null : <span className="Component-note">{t.sentLater}</span>;
}

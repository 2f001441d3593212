import { chatNow } from '../../attachments/FetchButton.tsx';
import { sessionOfChat } from '../../browser/elsewhere/asking.ts';
import { elsewhereWords } from '../../browser/elsewhere/elsewhereWords.ts';
import { BROWSER_ELSEWHERE } from '../../browser/elsewhere/kinds.ts';
import { Button } from '../../design/Button.tsx';
import { openView } from '../../page/openView.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useWords } from '../../words/useWords.ts';

/** The way to the browser in the cloud, while it is there. */
export default function WatchBrowser() {
  const t = useWords(elsewhereWords);
  const chat = chatNow();
  const { answer, isAsking } = useAnswer(() => sessionOfChat(chat), chat);
  if (isAsking && answer === null) return null;
  if (!answer?.found) return <p className="Work-text">{answer ? t.gone : t.notWatched}</p>;
  return (
    <div>
      <Button size="small" onClick={() => openView(BROWSER_ELSEWHERE, { chat })}>
        {t.watch}
      </Button>
    </div>
  );
}

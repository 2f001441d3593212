import { Button } from '../../design/Button.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { CloseIcon } from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { useStore } from '../../state/createStore.ts';
import { route } from '../../state/stores.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { EMPTY_CHAT, problemOf } from '../state/chatState.ts';
import { chats } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { problemWords } from './problemWords.ts';

/** Why the last message is back in the composer, and what helps. */
export function SendProblemNotice({ chatId }: { chatId: string }) {
  const speech = useSpeech();
  const common = useWords(commonWords);
  const problem = useStore(chats, all => problemOf(all.get(chatId) ?? EMPTY_CHAT));
  if (!problem) return null;
  const dismiss = () => chats.change(chatId, () => ({ problem: null }));
  return (
    <div className="Composer-problem">
      <Notice
        kind="warning"
        action={
          <>
            {problem.quotaRefusal !== undefined && (
              <Button size="small" onClick={() => route.openSettings('plan')}>
                {speech.t.plans}
              </Button>
            )}
            <IconButton size="small" icon={CloseIcon} label={common.dismiss} onClick={dismiss} />
          </>
        }
      >
        {problemWords(problem, speech)}
      </Notice>
    </div>
  );
}

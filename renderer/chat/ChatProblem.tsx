import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { chatProblem } from './chatDeeds.ts';

/** In the list of chats, or over the open one while there is no list. */
export function ChatProblem() {
  const common = useWords(commonWords);
  const text = useStore(chatProblem, held => held.text);
  const dismiss = () => chatProblem.set({ text: null });
  return (
    text && (
      <Notice
        kind="error"
        action={<IconButton size="small" icon={CloseIcon} label={common.dismiss} onClick={dismiss} />}
      >
        {text}
      </Notice>
    )
  );
}

import { IconButton } from '../design/IconButton.tsx';
import { AlertIcon, BookIcon, CheckIcon } from '../design/icons.tsx';
import { useAction } from '../page/answers.ts';
import { api, isUnclear } from '../state/bridge.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { attachmentWords } from './attachmentWords.ts';

/** Makes a file of a message one of the person's sources: answers in other chats may draw on it too. */
export function KeepFile({ file: { name, attachmentId } }: { file: { name: string; attachmentId: string } }) {
  const t = useWords(attachmentWords);
  const common = useWords(commonWords);
  const keeping = useAction(() => api.knowledgeBase.addAttachment({ attachmentId, title: name.slice(0, 200) }));
  const { answer, refusal, isBusy } = keeping;
  const [icon, words] = answer
    ? [CheckIcon, t.kept]
    : refusal
      ? [AlertIcon, isUnclear(refusal) ? common.unclear : t.notKept]
      : [BookIcon, t.keep];
  return (
    <IconButton
      icon={icon}
      label={words}
      size="small"
      disabled={isBusy || answer !== null}
      onClick={() => void keeping.run()}
    />
  );
}

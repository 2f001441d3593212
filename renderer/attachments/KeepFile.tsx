import { useRef } from 'react';
import { type KnowledgeSource, readSources } from '../../core-adapter/knowledge/memories.ts';
import { IconButton } from '../design/IconButton.tsx';
import { AlertIcon, BookIcon, CheckIcon } from '../design/icons.tsx';
import { newIn, part } from '../page/answers.ts';
import { useKeptAction } from '../page/keptAction.ts';
import { api, isRefusal, isUnclear } from '../state/bridge.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { attachmentWords } from './attachmentWords.ts';

async function sources(): Promise<readonly KnowledgeSource[] | null> {
  const told = await part(api.knowledgeBase.sources({}), readSources);
  return isRefusal(told) ? null : told.sources;
}

/** Makes a file of a message one of the person's sources: answers in other chats may draw on it too. */
export function KeepFile({ file: { name, attachmentId } }: { file: { name: string; attachmentId: string } }) {
  const t = useWords(attachmentWords);
  const common = useWords(commonWords);
  const title = name.slice(0, 200);
  const before = useRef<readonly KnowledgeSource[] | null>(null);
  const keeping = useKeptAction(
    `keep ${attachmentId}`,
    async () => {
      before.current = await sources();
      return api.knowledgeBase.addAttachment({ attachmentId, title });
    },
    // Another file may have been kept since.
    () => newIn(before.current, sources, one => one.kind === 'attachment' && one.title === title),
  );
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

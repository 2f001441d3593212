import { Button } from '../../design/Button.tsx';
import { CloseIcon } from '../../design/icons.tsx';
import { nextIntents } from '../../page/nextIntent.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { viewWords } from '../parts/viewWords.ts';

/** In the message field: by which template the agent takes what is written there. */
export function TemplateChip({ chat }: { chat: string }) {
  const t = useWords(viewWords);
  const next = useStore(nextIntents, () => nextIntents.of(chat));
  if (!next) return null;
  return (
    <Button size="small" icon={CloseIcon} title={t.noTemplate} onClick={() => nextIntents.drop(chat)}>
      {next.title}
    </Button>
  );
}

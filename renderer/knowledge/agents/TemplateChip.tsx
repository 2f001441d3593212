import { Button } from '../../design/Button.tsx';
import { CloseIcon } from '../../design/icons.tsx';
import { nextIntents } from '../../page/nextIntent.ts';
import type { InField } from '../../page/slots.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { viewWords } from '../parts/viewWords.ts';

/** In the message field: by which template the agent takes what is written there. */
export function TemplateChip({ bags }: InField) {
  const t = useWords(viewWords);
  const next = useStore(nextIntents, () => nextIntents.in(bags));
  if (!next) return null;
  return (
    <Button size="small" icon={CloseIcon} title={t.noTemplate} onClick={() => nextIntents.drop(...bags)}>
      {next.title}
    </Button>
  );
}

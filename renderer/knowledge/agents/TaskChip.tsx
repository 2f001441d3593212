import { Button } from '../../design/Button.tsx';
import { CloseIcon } from '../../design/icons.tsx';
import { nextTasks } from '../../page/nextTask.ts';
import type { InField } from '../../page/slots.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { viewWords } from '../parts/viewWords.ts';

/** In the message field: what is written there becomes a task. */
export function TaskChip({ bags }: InField) {
  const t = useWords(viewWords);
  const isNext = useStore(nextTasks, () => nextTasks.in(bags) !== null);
  if (!isNext) return null;
  return (
    <Button size="small" icon={CloseIcon} title={t.noTask} onClick={() => nextTasks.drop(...bags)}>
      {t.asTask}
    </Button>
  );
}

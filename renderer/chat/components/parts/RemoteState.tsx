import { Button } from '../../../design/Button.tsx';
import { Notice } from '../../../design/Notice.tsx';
import { Skeleton } from '../../../design/Skeleton.tsx';
import { commonWords } from '../../../words/common.ts';
import { useWords } from '../../../words/useWords.ts';
import { componentWords } from './componentWords.ts';
import type { RemoteRows } from './useRemoteRows.ts';

/** What stands there while the data of a component are away. */
export function RemoteState({ of, again }: { of: RemoteRows; again: () => void }) {
  const t = useWords(componentWords);
  const { retry } = useWords(commonWords);
  if (of.state === 'loading') return <Skeleton height={120} />;
  if (of.state === 'gone') return <Notice>{t.dataGone}</Notice>;
  const action = (
    <Button size="small" onClick={again}>
      {retry}
    </Button>
  );
  return (
    <Notice kind="warning" action={action}>
      {t.dataAway}
    </Notice>
  );
}

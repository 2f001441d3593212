import { useEffect } from 'react';
import { Button } from '../../design/Button.tsx';
import { InfoIcon } from '../../design/icons.tsx';
import { openView } from '../../page/openView.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { lookForImports, offeredCount } from './importing.ts';
import { importWords } from './importWords.ts';

/** Under the connectors, where other programs have more. */
export function ImportLine() {
  const t = useWords(importWords);
  const count = useStore(offeredCount, held => held.count);
  useEffect(() => void lookForImports(), []);
  if (count === 0) return null;
  return (
    <p className="CatalogList-note">
      <InfoIcon />
      {t.found(count)}
      <Button kind="quiet" size="small" onClick={() => openView('import-connectors')}>
        {t.import}
      </Button>
    </p>
  );
}

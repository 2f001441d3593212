import { useEffect } from 'react';
import { operationAnswer } from '../../page/operation.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { folders } from '../../runner/folders/chooseFolder.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { changeWords } from './changeWords.ts';
import { isByPerson } from './useUndo.ts';

/** How many files of the folder are not as they were before the assistant came, and can be looked through. */
export function ChangedCount({ projectId }: { projectId: string }) {
  const rootId = useStore(folders, ({ list }) => list?.find(one => one.projectId === projectId)?.rootId);
  return rootId === undefined ? null : <Count rootId={rootId} />;
}

function Count({ rootId }: { rootId: string }) {
  const t = useWords(changeWords);
  const { answer, again } = useAnswer(() => operationAnswer(api.localRunner.listChanges(rootId)), rootId);
  useEffect(() => api.localRunner.onChanges(hint => void (hint.rootId === rootId && again())), [rootId, again]);
  const changed =
    answer
      ?.filter(run => !isByPerson(run))
      .flatMap(({ files }) => files)
      .filter(({ state }) => state !== 'reverted') ?? [];
  const count = new Set(changed.map(({ path }) => path)).size;
  return count > 0 && t.files(count);
}

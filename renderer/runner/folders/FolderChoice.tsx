import type { ReactNode } from 'react';
import { Button } from '../../design/Button.tsx';
import { Nothing } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { hasRunner } from '../../page/hasRunner.ts';
import { isRefusal } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { chooseFolder, folders, isOfProject } from './chooseFolder.ts';
import { FolderRefused } from './FolderRefused.tsx';
import { folderWords } from './folderWords.ts';

export interface FolderChoiceProps {
  title?: string;
  children?: ReactNode;
  onChosen(projectId: string): unknown;
}

/** In a view that has no folder: it goes on in the one that the person chooses. */
export function FolderChoice({ title, children, onChosen }: FolderChoiceProps) {
  const t = useWords(folderWords);
  const hasSome = useStore(folders, ({ list }) => list?.some(isOfProject) ?? false);
  const choosing = useAction(async () => {
    const projectId = await chooseFolder();
    if (projectId !== null && !isRefusal(projectId)) await onChosen(projectId);
    return projectId;
  });
  if (!hasRunner) return <Nothing>{t.noProject}</Nothing>;
  return (
    <Nothing
      title={title ?? t.noneHere}
      action={
        <>
          <Button kind="primary" busy={choosing.isBusy} onClick={() => void choosing.run()}>
            {hasSome ? t.chooseOne : t.add}
          </Button>
          <FolderRefused refusal={choosing.refusal} />
        </>
      }
    >
      {children}
    </Nothing>
  );
}

import { Button, type ButtonProps } from '../../design/Button.tsx';
import { useAction } from '../../page/answers.ts';
import { hasRunner } from '../../page/hasRunner.ts';
import { operationAnswer } from '../../page/operation.ts';
import { useWords } from '../../words/useWords.ts';
import { bindFolder } from './chooseFolder.ts';
import { FolderRefused } from './FolderRefused.tsx';
import { folderWords } from './folderWords.ts';

/** Opens the system's box for one more folder. */
export function AddFolder({ kind }: Pick<ButtonProps, 'kind'>) {
  const t = useWords(folderWords);
  const adding = useAction(() => operationAnswer(bindFolder()));
  if (!hasRunner) return null;
  return (
    <>
      <Button {...(kind && { kind })} busy={adding.isBusy} onClick={() => void adding.run()}>
        {t.add}
      </Button>
      <FolderRefused refusal={adding.refusal} />
    </>
  );
}

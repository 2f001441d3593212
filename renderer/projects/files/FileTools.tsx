import type { ReactNode } from 'react';
import type { LocalFileContent } from '../../../core-contracts/runner/files/projectFiles.ts';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import type { ProjectSource } from '../source/source.ts';
import { whyNotChanged } from './EditText.tsx';
import { filesWords } from './filesWords.ts';

export interface FileToolsProps {
  source: ProjectSource;
  file: LocalFileContent;
  onDeleted(): void;
  children?: ReactNode;
}

/** What can be done with a file. */
export function FileTools({ source, file, onDeleted, children }: FileToolsProps) {
  const t = useWords(filesWords);
  const deleting = useAction(() => source.remove!(file));
  const ask = async () => {
    const message = t.deleteAsk(file.path.split('/').at(-1) ?? '');
    const choice = { message, detail: t.deleteAbout, confirmLabel: t.delete, destructive: true };
    if ((await api.dialog.confirmChoice(choice)) && (await deleting.run())) onDeleted();
  };
  const code = deleting.refusal?.code ?? '';
  if (!children && !source.remove) return null;
  return (
    <>
      <p className="FilesView-tools">
        {children}
        {source.remove && (
          <Button size="small" busy={deleting.isBusy} onClick={() => void ask()}>
            {t.delete}
          </Button>
        )}
      </p>
      <Refused
        refusal={deleting.refusal}
        known={code === 'revision_conflict' ? t.changedMeanwhile : whyNotChanged(code, t)}
      >
        {t.notDeleted}
      </Refused>
    </>
  );
}

import type { LocalFolderImportProgress } from '../../../window-contract/requests/projects.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import type { Refusal } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { folderSync, importFolder } from '../core/folderSync.ts';
import { cloudWords } from './cloudWords.ts';

/** Opens the system's box for a folder, and the project that it becomes. */
export function ImportFolder() {
  const t = useWords(cloudWords);
  const running = useStore(folderSync, held => held.running);
  const importing = useAction(async () => {
    const made = await importFolder();
    if (made && 'projectId' in made) route.openPlace('projects', made.projectId);
    return made;
  });
  return (
    <>
      <Button busy={importing.isBusy} disabled={running !== null} onClick={() => void importing.run()}>
        {t.importFolder}
      </Button>
      {running && <SyncProgress told={running} />}
      <ImportRefused refusal={importing.refusal}>{t.notImported}</ImportRefused>
    </>
  );
}

/** The sentences of this computer's own refusals are meant for the person. */
export const ImportRefused = ({ refusal, children }: { refusal: Refusal | null; children: string }) => (
  <Refused refusal={refusal}>{refusal?.error ? `${children} ${refusal.error}` : children}</Refused>
);

export function SyncProgress({ told }: { told: LocalFolderImportProgress }) {
  const t = useWords(cloudWords);
  const words =
    told.phase === 'scanning'
      ? t.scanning(told.scanned)
      : told.phase === 'reading'
        ? t.reading(told.processed, told.total)
        : t.uploading;
  return <Notice>{words}</Notice>;
}

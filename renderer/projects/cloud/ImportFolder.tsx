import type { LocalFolderImportProgress } from '../../../window-contract/requests/projects.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { markPlace } from '../../page/markPlace.ts';
import { isUnclear, type Refusal } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { route } from '../../state/stores.ts';
import { sentences } from '../../words/sentences.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { folderSync, importFolder } from '../core/folderSync.ts';
import { cloudWords, folderRefusals } from './cloudWords.ts';

/** Opens the system's box for a folder, and the project that it becomes. */
export const useFolderImport = () =>
  useAction(async () => {
    const isStillHere = markPlace();
    const made = await importFolder();
    if (made && 'projectId' in made && isStillHere()) route.openPlace('projects', made.projectId);
    return made;
  });

export function ImportFolder() {
  const t = useWords(cloudWords);
  const running = useStore(folderSync, held => held.running);
  const importing = useFolderImport();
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

/** Why it failed, in words: those for this computer's own reasons, else the sentence that came. */
export function ImportRefused({ refusal, children }: { refusal: Refusal | null; children: string }) {
  const known: Partial<Record<string, string>> = useWords(folderRefusals);
  const language = useLanguage();
  const { code = '', error } = refusal ?? {};
  // It may have arrived all the same.
  if (refusal && (code === 'core_unreachable' || isUnclear(refusal)))
    return <Refused refusal={{ success: false }}>{known['core_unreachable']!}</Refused>;
  if (!known[code])
    return (
      <Refused refusal={refusal} known={error && sentences([children, error], { language })}>
        {children}
      </Refused>
    );
  // The name of a file stands in that sentence alone.
  const file = code === 'local_import_file_unreadable' ? /“.+”/s.exec(error ?? '') : null;
  return <Refused refusal={{ success: false }}>{sentences([children, known[code], file?.[0]], { language })}</Refused>;
}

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

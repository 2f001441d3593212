import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { useAction } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import { api, ask } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { whenOf } from '../../words/dates.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { folderSync, syncFolder } from '../core/folderSync.ts';
import { projectChanged } from '../core/projectList.ts';
import { cloudWords } from './cloudWords.ts';
import { ImportRefused, SyncProgress, useFolderImport } from './ImportFolder.tsx';

const NAMED = 5;
const namesOf = (paths: readonly string[]) => paths.slice(0, NAMED).join(', ') + (paths.length > NAMED ? '…' : '');
const pathsOf = (files: readonly { relativePath: string }[]) => files.map(({ relativePath }) => relativePath);

/** The folder that was imported: whether its edits wait, and what the last sync came to. */
export function FolderOfProject({ project }: { project: ProjectSummary }) {
  const t = useWords(cloudWords);
  const language = useLanguage();
  const { running, done } = useStore(folderSync, held => held);
  const syncing = useAction(() => syncFolder(project.id));
  const importing = useFolderImport();
  const { localFolder, id } = project;
  const refused = <ImportRefused refusal={syncing.refusal}>{t.notSynced}</ImportRefused>;
  if (!localFolder?.onThisDevice) return refused;
  const { rootLabel, lastImportAt, localChangesPending, isBehind, isAway, keptFiles, unheldFiles } = localFolder;
  const last = done[id];
  const isDeleted = ({ kind }: { kind: string }) => /delete/.test(kind); // assumed
  const deleted = last?.conflicts.filter(isDeleted) ?? [];
  const bothChanged = last?.conflicts.filter(one => !isDeleted(one)) ?? [];
  async function stopSync() {
    const choice = { message: `${t.stopSync}?`, detail: t.stopSyncAbout, confirmLabel: t.stopSync };
    if (!(await api.dialog.confirmChoice(choice))) return;
    await ask(api.project.forgetLocalFolder(id));
    projectChanged();
  }
  const when = lastImportAt === null ? null : whenOf(new Date(lastImportAt).toISOString(), language);
  return (
    <>
      <Card>
        <CardRow
          label={t.folder(rootLabel ?? '')}
          about={localChangesPending ? t.waits : when !== null && t.synced(when)}
        >
          <Button
            size="small"
            {...(localChangesPending && !isAway && { kind: 'primary' as const })}
            busy={syncing.isBusy}
            disabled={running !== null}
            onClick={() => void syncing.run()}
          >
            {t.sync}
          </Button>
        </CardRow>
        <CardRow label={t.syncing} about={t.stopSyncAbout}>
          <Button size="small" disabled={running !== null} onClick={() => void stopSync()}>
            {t.stopSync}
          </Button>
        </CardRow>
      </Card>
      {keptFiles && <Notice kind="warning">{`${t.kept(keptFiles.length)} ${namesOf(keptFiles)}`}</Notice>}
      {unheldFiles && <Notice kind="warning">{`${t.unheld(unheldFiles.length)} ${namesOf(unheldFiles)}`}</Notice>}
      {isAway && (
        <Notice
          kind="warning"
          action={
            <Button
              size="small"
              busy={importing.isBusy}
              disabled={running !== null}
              onClick={() => void importing.run()}
            >
              {t.importFolder}
            </Button>
          }
        >
          {t.awayAbout}
        </Notice>
      )}
      <ImportRefused refusal={importing.refusal}>{t.notImported}</ImportRefused>
      {isBehind && !isAway && <Notice kind="warning">{t.behind}</Notice>}
      {running?.projectId === id && <SyncProgress told={running} />}
      {refused}
      {last && last.conflicts.length > 0 && (
        <Notice
          kind="warning"
          action={
            <Button size="small" onClick={() => openView('files', { projectId: id, rootId: null })}>
              {t.look}
            </Button>
          }
        >
          {bothChanged.length > 0 &&
            `${t.conflicts(last.counts.conflicts - deleted.length)} ${namesOf(pathsOf(bothChanged))} `}
          {deleted.length > 0 && `${t.keptDeleted(deleted.length)} ${namesOf(pathsOf(deleted))}`}
        </Notice>
      )}
      {last?.manifest.truncated && <Notice kind="warning">{t.truncated}</Notice>}
      {last && last.unnamed.length > 0 && (
        <Notice kind="warning">{`${t.unnamed(last.unnamed.length)} ${namesOf(last.unnamed)}`}</Notice>
      )}
    </>
  );
}

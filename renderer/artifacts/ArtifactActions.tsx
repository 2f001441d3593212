import type { SavedResult } from '../../window-contract/requests/artifactNative.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { DownloadIcon, ExternalIcon, FileIcon, FolderIcon, MoreIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useKeptAction } from '../page/keptAction.ts';
import { openView } from '../page/openView.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import './ArtifactActions.css';
import { artifactWords } from './artifactWords.ts';
import { failureOf } from './failure.ts';
import { type PutIntoProject, undoInProject } from './intoProject.ts';
import { save, saveAll, saveAndOpen, saveAs } from './saving.ts';
import { setWay, shelf } from './shelf.ts';
import type { ShownArtifact } from './shownArtifact.ts';
import { undoneText } from './undone.ts';

/** What the person can do with something that the assistant made, and what became of it on this computer. */
export function ArtifactActions({ artifact, isInView = false }: { artifact: ShownArtifact; isInView?: boolean }) {
  const t = useWords(artifactWords);
  const common = useWords(commonWords);
  const { artifactId, artifactVersionId, title, files } = artifact;
  const way = useStore(shelf, held => held.onTheirWay[artifactVersionId]);
  const saved = useStore(shelf, held =>
    held.results?.find(one => one.artifactVersionId === artifactVersionId && one.isThere),
  );
  const phase = way?.command?.phase;
  const inProject = way?.inProject;
  const isUnderWay = !phase || ['awaiting_confirmation', 'confirmed', 'running'].includes(phase);
  const isBusy = !!way && !way.refusal && !inProject && isUnderWay;
  const failure = way && !isBusy ? failureOf(way, t) : null;
  const opening = useAction((id: string) => api.artifactNative.openSaved(id));
  const revealing = useAction((id: string, evenIfChanged?: boolean) =>
    api.artifactNative.revealSaved(id, evenIfChanged),
  );
  const trouble = opening.refusal ?? revealing.refusal;
  const [first] = files;
  const ending = /\.[A-Za-z0-9]+$/.exec(first?.filePath ?? '')?.[0] ?? '';
  const total = way?.command?.files.total ?? 0;

  return (
    <div className="ArtifactActions">
      <div className="ArtifactActions-row">
        {saved && !isBusy ? (
          <Button size="small" icon={ExternalIcon} busy={opening.isBusy} onClick={() => void opening.run(saved.id)}>
            {saved.kind === 'folder' ? t.reveal : t.open}
          </Button>
        ) : (
          <Button size="small" icon={DownloadIcon} busy={isBusy} onClick={() => void save(artifact)}>
            {t.save}
          </Button>
        )}
        {!isInView && (
          <Button size="small" onClick={() => openView('artifact', { artifactId, artifactVersionId, title, files })}>
            {t.preview}
          </Button>
        )}
        <Menu trigger={<IconButton label={t.more} icon={MoreIcon} />}>
          {saved ? (
            <MenuItem icon={FolderIcon} onClick={() => void revealing.run(saved.id)}>
              {t.reveal}
            </MenuItem>
          ) : (
            <MenuItem icon={ExternalIcon} disabled={isBusy} onClick={() => void saveAndOpen(artifact)}>
              {t.open}
            </MenuItem>
          )}
          <MenuItem icon={DownloadIcon} disabled={isBusy} onClick={() => void saveAs(artifact, title + ending)}>
            {t.saveAs}
          </MenuItem>
          {files.length > 1 && (
            <>
              <MenuItem icon={FolderIcon} disabled={isBusy} onClick={() => void saveAll(artifact, 'folder', title)}>
                {t.saveFolder}
              </MenuItem>
              <MenuItem icon={FileIcon} disabled={isBusy} onClick={() => void saveAll(artifact, 'zip', title)}>
                {t.saveZip}
              </MenuItem>
            </>
          )}
        </Menu>
      </div>
      <div className="ArtifactActions-state" role="status">
        {isBusy && (
          <p>
            {total > 1 ? t.savingFiles(way.command!.files.done, total) : t.saving}
            {(phase === 'awaiting_confirmation' || phase === 'confirmed') && (
              <Button size="small" kind="quiet" onClick={() => void api.artifactNative.cancel(way.command!.commandId)}>
                {common.cancel}
              </Button>
            )}
          </p>
        )}
        {!isBusy && saved && <SavedTo saved={saved} />}
        {inProject && <InProject put={inProject} version={artifact.artifactVersionId} />}
        {failure && (
          <p data-trouble>
            {failure.text} {failure.code && <code>{failure.code}</code>}
          </p>
        )}
        {trouble && (
          <p data-trouble>
            {trouble.code === 'native_artifact_saved_copy_changed'
              ? t.changed
              : trouble.code === 'native_artifact_open_failed'
                ? t.noOpener
                : t.gone}
            {trouble.code === 'native_artifact_saved_copy_changed' && saved && (
              <Button size="small" kind="quiet" onClick={() => void revealing.run(saved.id, true)}>
                {t.showAnyway}
              </Button>
            )}
          </p>
        )}
      </div>
    </div>
  );
}

function SavedTo({ saved }: { saved: SavedResult }) {
  const t = useWords(artifactWords);
  return <p title={saved.displayPath}>{t.savedIn(saved.displayPath)}</p>;
}

function InProject({ put, version }: { put: PutIntoProject; version: string }) {
  const t = useWords(artifactWords);
  const { paths, update } = put;
  const undoing = useKeptAction(`undo ${update?.projectUpdateCommandId}`, async () => {
    const undone = await undoInProject(update!);
    if (!isRefusal(undone) && !undone.isUnderWay && undone.kept.length === 0) setWay(version, null);
    return undone;
  });
  const { answer, refusal, isBusy } = undoing;
  if (answer) return <p data-trouble={answer.kept.length > 0 || undefined}>{undoneText(answer, t)}</p>;
  return (
    <>
      <p>
        {t.savedInProject(paths.length === 1 ? paths[0]! : '')}
        {update && (
          <Button size="small" kind="quiet" busy={isBusy} onClick={() => void undoing.run()}>
            {t.undo}
          </Button>
        )}
      </p>
      <Refused refusal={refusal}>{t.notUndone}</Refused>
    </>
  );
}

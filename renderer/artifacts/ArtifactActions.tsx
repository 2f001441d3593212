import type { SavedResult } from '../../window-contract/requests/artifactNative.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { DownloadIcon, ExternalIcon, FileIcon, FolderIcon, MoreIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { useAction } from '../page/answers.ts';
import { openView } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import './ArtifactActions.css';
import { artifactWords } from './artifactWords.ts';
import { failureOf } from './failure.ts';
import { save, saveAll, saveAndOpen, saveAs } from './saving.ts';
import { shelf } from './shelf.ts';
import type { ShownArtifact } from './shownArtifact.ts';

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
        {inProject && <p>{t.savedInProject(inProject.length === 1 ? inProject[0]! : '')}</p>}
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

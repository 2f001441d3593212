/** What a person can do with something that the assistant made, and what became of it on this computer. */
import {
  ArrowLeftIcon,
  CloseIcon,
  DownloadIcon,
  ExternalIcon,
  FileIcon,
  FolderIcon,
  type Icon,
} from '../design/icons.tsx';
import { useAction } from '../page/answers.ts';
import { useKeptAction } from '../page/keptAction.ts';
import { api, isRefusal, isUnclear } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';
import { failureOf } from './failure.ts';
import { undoInProject } from './intoProject.ts';
import { save, saveAll, saveAndOpen, saveAs } from './saving.ts';
import { setWay, shelf } from './shelf.ts';
import type { ShownArtifact } from './shownArtifact.ts';
import { undoneText } from './undone.ts';

export interface ResultAction {
  id: string;
  words: string;
  icon: Icon;
  isOff: boolean;
  run(): void;
}

export interface Result {
  /** Null where there is nothing to tell. */
  state: { text: string; isTrouble: boolean } | null;
  /** Saves it; opens it once it lies here. */
  first: ResultAction;
  /** What the state asks for comes first. */
  more: readonly ResultAction[];
}

export function useResult(artifact: ShownArtifact): Result {
  const t = useWords(artifactWords);
  const common = useWords(commonWords);
  const { artifactVersionId, title, files } = artifact;
  const way = useStore(shelf, held => held.onTheirWay[artifactVersionId]);
  const saved = useStore(shelf, ({ results }) => {
    const copies = results?.filter(one => one.artifactVersionId === artifactVersionId && one.isThere);
    return copies?.find(one => !one.isPart) ?? copies?.[0];
  });
  const command = way?.command ?? null;
  const inProject = way?.inProject;
  const isUnderWay = !command || ['awaiting_confirmation', 'confirmed', 'running'].includes(command.phase);
  const isBusy = !!way && !way.refusal && !inProject && isUnderWay;
  const opening = useAction((id: string) => api.artifactNative.openSaved(id));
  const revealing = useAction((id: string, evenIfChanged?: boolean) =>
    api.artifactNative.revealSaved(id, evenIfChanged),
  );
  const update = inProject?.update;
  const undoing = useKeptAction(`undo ${update?.projectUpdateCommandId}`, async () => {
    const undone = await undoInProject(update!);
    if (!isRefusal(undone) && !undone.isUnderWay && undone.kept.length === 0) setWay(artifactVersionId, null);
    return undone;
  });
  const notOpened = opening.refusal ?? revealing.refusal;
  const isChanged = notOpened?.code === 'native_artifact_saved_copy_changed';

  function stateOf(): Result['state'] {
    const plain = (text: string) => ({ text, isTrouble: false });
    const trouble = (text: string) => ({ text, isTrouble: true });
    if (isBusy) {
      const { done, total } = command?.files ?? { done: 0, total: 0 };
      return plain(total > 1 ? t.savingFiles(done, total) : t.saving);
    }
    const failure = way && failureOf(way, t);
    if (failure) return trouble([failure.text, failure.code].filter(Boolean).join(' '));
    if (isChanged) return trouble(t.changed);
    if (notOpened) return trouble(notOpened.code === 'native_artifact_open_failed' ? t.noOpener : t.gone);
    if (inProject) {
      const { answer, refusal } = undoing;
      if (refusal) return trouble(isUnclear(refusal) ? common.unclear : t.notUndone);
      if (answer) return { text: undoneText(answer, t), isTrouble: answer.kept.length > 0 };
      return plain(t.savedInProject(inProject.paths.length === 1 ? inProject.paths[0]! : ''));
    }
    if (saved?.isPart) return trouble(t.partlySavedIn(saved.displayPath));
    return saved ? plain(t.savedIn(saved.displayPath)) : null;
  }

  const [file] = files;
  const ending = /\.[A-Za-z0-9]+$/.exec(file?.filePath ?? '')?.[0] ?? '';
  const action = (id: string, words: string, icon: Icon, run: () => unknown, isOff = isBusy): ResultAction => ({
    id,
    words,
    icon,
    isOff,
    run: () => void run(),
  });
  const reveal = saved && action('reveal', t.reveal, FolderIcon, () => revealing.run(saved.id), revealing.isBusy);
  const open = saved && action('open', t.open, ExternalIcon, () => opening.run(saved.id), opening.isBusy);
  const isWholeFolder = saved?.kind === 'folder' && !saved.isPart;
  const canCancel = isBusy && (command?.phase === 'awaiting_confirmation' || command?.phase === 'confirmed');
  const cancel = () => api.artifactNative.cancel(command!.commandId);
  const more = [
    canCancel && action('cancel', t.cancelSaving, CloseIcon, cancel, false),
    isChanged && saved && action('revealChanged', t.showAnyway, FolderIcon, () => revealing.run(saved.id, true)),
    update && !undoing.answer && action('undo', t.undo, ArrowLeftIcon, () => undoing.run(), undoing.isBusy),
    saved ? !isWholeFolder && reveal : action('open', t.open, ExternalIcon, () => saveAndOpen(artifact)),
    action('saveAs', t.saveAs, DownloadIcon, () => saveAs(artifact, title + ending)),
    files.length > 1 && action('folder', t.saveFolder, FolderIcon, () => saveAll(artifact, 'folder', title)),
    files.length > 1 && action('zip', t.saveZip, FileIcon, () => saveAll(artifact, 'zip', title)),
  ];
  const whereItLies = isWholeFolder ? reveal : !saved?.isPart && open;
  return {
    state: stateOf(),
    first: (!isBusy && whereItLies) || action('save', t.save, DownloadIcon, () => save(artifact)),
    more: more.filter(one => !!one),
  };
}

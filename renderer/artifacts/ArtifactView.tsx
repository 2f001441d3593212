import { Suspense, useState } from 'react';
import { withoutTurning } from '../../core-contracts/artifacts/library.ts';
import { artifactSourceReadable } from '../../window-contract/requests/coreReads.ts';
import { chats } from '../chat/state/stores.ts';
import { useSpeech } from '../chat/state/useSpeech.ts';
import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { MoreIcon } from '../design/icons.tsx';
import { chooseInMenu, InTools, PaneMenu } from '../page/InTools.tsx';
import type { ViewProps } from '../page/slots.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { ArtifactState, SavedElsewhere } from './ArtifactState.tsx';
import './ArtifactView.css';
import { artifactWords } from './artifactWords.ts';
import { FileList, FileSource } from './files.tsx';
import { previewHostOf } from './previewHosts.ts';
import { type ShownArtifact, shownArtifactOf } from './shownArtifact.ts';
import { useResult } from './useResult.ts';

/** Something that the assistant made: how it looks, or one of its files. */
export default function ArtifactView({ of, chat }: ViewProps) {
  const artifact = shownArtifactOf(of);
  return artifact && <Shown key={artifact.artifactId} artifact={artifact} chat={chat} />;
}

/** In the place of its page: one of its files, or the list of them all. */
type Instead = { file: string } | 'files' | null;

function Shown({ artifact, chat }: { artifact: ShownArtifact; chat: string | null }) {
  const t = useWords(artifactWords);
  const speech = useSpeech();
  const { artifactVersionId, files } = artifact;
  const [instead, setInstead] = useState<Instead>(null);
  const { state, first, more } = useResult(artifact);
  const version = useVersion(chat, artifactVersionId);
  const host = previewHostOf(artifact);
  const ofHost = host?.filesOf?.(artifact) ?? [];
  const others = files.filter(({ filePath }) => !ofHost.includes(filePath));
  const chosen = instead && instead !== 'files' ? files.find(({ filePath }) => filePath === instead.file) : undefined;
  const isOfHost = chosen !== undefined && ofHost.includes(chosen.filePath);
  // Those of its host are told apart by their own tools.
  const written = isOfHost ? undefined : chosen;
  const onFile = (file: string) => setInstead({ file });
  const shown = { artifact, chat, file: isOfHost ? chosen.filePath : null, onFile };
  const isPage = host !== null && instead !== 'files' && !written;

  async function chooseFile() {
    // The end of a long path tells one from the other.
    const tick = (isIt: boolean, label: string) =>
      `${isIt ? '✓ ' : ''}${label.length > LABEL_CHARS ? `…${label.slice(1 - LABEL_CHARS)}` : label}`;
    const id = await chooseInMenu([
      ...(host ? [{ id: 'page', label: tick(isPage, t.page) }] : []),
      ...files.slice(0, LISTED).map((file, at) => ({
        id: `file:${at}`,
        label: tick(file === chosen, withoutTurning(file.filePath)),
        enabled: artifactSourceReadable(file) || ofHost.includes(file.filePath),
        separatorBefore: at === 0,
      })),
      ...(files.length > LISTED ? [{ id: 'files', label: t.allFiles(files.length), separatorBefore: true }] : []),
    ]);
    if (id === 'page') setInstead(null);
    if (id === 'files') setInstead('files');
    const file = id?.startsWith('file:') && files[Number(id.slice(5))];
    if (file) onFile(file.filePath);
  }
  async function chooseMore() {
    const id = await chooseInMenu(more.map(({ id, words, isOff }) => ({ id, label: words, enabled: !isOff })));
    more.find(one => one.id === id)?.run();
  }

  const path = written && withoutTurning(written.filePath);
  return (
    <div className="ArtifactView">
      <InTools>
        {version > 1 && <small className="ArtifactView-version">{speech.t.version(version)}</small>}
        {(others.length > 1 || others.some(artifactSourceReadable)) && (
          <PaneMenu title={path ?? t.files} onOpen={() => void chooseFile()}>
            {path?.split('/').at(-1) || speech.t.files(files.length)}
          </PaneMenu>
        )}
        <Suspense>{host?.Tools && isPage && <host.Tools {...shown} />}</Suspense>
        <span className="ArtifactView-gap" />
        <Button size="small" icon={first.icon} busy={first.isOff} onClick={first.run}>
          {first.words}
        </Button>
        <IconButton isByView icon={MoreIcon} label={t.more} aria-haspopup="menu" onClick={() => void chooseMore()} />
      </InTools>
      <div className="ArtifactView-body">
        {isPage && <host.Body {...shown} />}
        {written && <FileSource key={`${artifactVersionId} ${written.filePath}`} artifact={artifact} file={written} />}
        {!isPage && !written && <FileList files={files} onFile={onFile} />}
      </div>
      <div className="ArtifactView-told">
        <p role="status" data-trouble={state?.isTrouble || undefined}>
          {state?.text}
        </p>
        {!state && <SavedElsewhere key={`saved ${artifactVersionId}`} artifact={artifact} />}
        {chat !== null && <ArtifactState key={artifactVersionId} chat={chat} artifact={artifact} />}
      </div>
    </div>
  );
}

/** A menu of the system holds no more, with a tick before its words. */
const LISTED = 10;
const LABEL_CHARS = 78;

/** As its card counts it. */
const useVersion = (chat: string | null, artifactVersionId: string): number =>
  useStore(chats, all => {
    const messages = (chat !== null && all.get(chat)?.messages) || [];
    const card = messages.findLast(one => one.assistantArtifact?.artifactVersionId === artifactVersionId);
    const { series, versionNumber = 1 } = card?.assistantArtifact ?? {};
    return series?.versionNumber ?? versionNumber;
  });

import { Suspense } from 'react';
import type { PresentedAssistantArtifact } from '../../core-adapter/run-stream/presentMessage.ts';
import { artifactWords } from '../artifacts/artifactWords.ts';
import { ResultSheet } from '../artifacts/ResultSheet.tsx';
import { shownArtifactOf } from '../artifacts/shownArtifact.ts';
import { useResult } from '../artifacts/useResult.ts';
import { IconButton } from '../design/IconButton.tsx';
import { ExternalIcon, FileIcon, GlobeIcon, type Icon, ImageIcon, MoreIcon, SoundIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { useOffers } from '../page/offered.ts';
import { openView, usePane } from '../page/openView.ts';
import { regions } from '../page/sidebarPlace.ts';
import { useStore } from '../state/createStore.ts';
import { sentences } from '../words/sentences.ts';
import { useWords } from '../words/useWords.ts';
import './ArtifactCard.css';
import { fileSize } from './state/figures.ts';
import type { ChatWords } from './state/lines.ts';
import { chats } from './state/stores.ts';
import { useSpeech } from './state/useSpeech.ts';

const KINDS: Readonly<Record<string, readonly [keyof ChatWords & `kind${string}`, Icon]>> = {
  document: ['kindDocument', FileIcon],
  presentation: ['kindPresentation', FileIcon],
  web_page: ['kindWebPage', GlobeIcon],
  image: ['kindImage', ImageIcon],
  audio: ['kindSound', SoundIcon],
  video: ['kindFilm', FileIcon],
};

interface ArtifactCardProps {
  chat: string;
  artifact: PresentedAssistantArtifact;
}

/** What the reply brought. It is as high in every state: only its words change. */
export function ArtifactCard({ chat, artifact }: ArtifactCardProps) {
  const speech = useSpeech();
  const { t } = speech;
  const { artifactParts } = useOffers();
  const { artifactKind, title, versionNumber, files, repair, preview, series, factsPending } = artifact;
  const words = useWords(artifactWords);
  const isBeside = useIsBeside(artifact);
  const { state, first, more } = useResult(artifact);
  const [kind, KindIcon] = KINDS[artifactKind] ?? (['kindOther', FileIcon] as const);
  const size = files.reduce((sum, { byteLength }) => sum + byteLength, 0);
  // The work of several answers counts on.
  const version = series?.versionNumber ?? versionNumber;
  const editor = series?.editedBy?.veskName;
  const facts = [
    t[kind],
    size > 0 && fileSize(size, speech),
    isBeside && words.shownBeside,
    version > 1 && t.version(version),
    files.length > 1 && t.files(files.length),
    editor && words.editedBy(editor),
  ];
  // Nobody should go on with an old version, or one that doesn't work, without knowing.
  const notes = [
    repair?.status === 'pending' ? words.repairing : preview?.currentAttempt?.status === 'failed' && words.broken,
    factsPending && words.unconfirmed,
    series?.supersededBy && words.superseded,
  ];
  const told = sentences(state?.isTrouble ? [state.text, ...notes] : [...notes, state?.text], speech);
  const newest = useNewest(chat, series?.supersededBy?.artifactId);
  return (
    <section className="ArtifactCard" aria-label={title} data-beside={isBeside || undefined}>
      <div className="ArtifactCard-look">
        <KindIcon size={22} />
        <ResultSheet artifact={artifact} />
        <Suspense>
          {artifactParts.map(({ id, Look }) => Look && <Look key={id} chat={chat} artifact={artifact} />)}
        </Suspense>
      </div>
      <div className="ArtifactCard-words">
        <button
          type="button"
          className="ArtifactCard-open"
          title={told || undefined}
          onClick={() => openView('artifact', shownArtifactOf(artifact))}
        >
          {title}
        </button>
        <p role="status" data-told={told !== '' || undefined} data-trouble={state?.isTrouble || undefined}>
          {told || facts.filter(Boolean).join(' · ')}
          <Suspense>
            {artifactParts.map(({ id, Fact }) => Fact && <Fact key={id} chat={chat} artifact={artifact} />)}
          </Suspense>
        </p>
      </div>
      <IconButton
        icon={first.icon}
        label={first.words}
        aria-disabled={first.isOff || undefined}
        onClick={() => first.isOff || first.run()}
      />
      <Menu align="end" trigger={<IconButton icon={MoreIcon} label={words.more} />}>
        {newest && (
          <MenuItem icon={ExternalIcon} onClick={() => openView('artifact', newest)}>
            {words.showNewest}
          </MenuItem>
        )}
        {more.map(({ id, words, icon, isOff, run }) => (
          <MenuItem key={id} icon={icon} disabled={isOff} onClick={run}>
            {words}
          </MenuItem>
        ))}
        {artifactParts.map(({ id, Rows }) => Rows && <Rows key={id} chat={chat} artifact={artifact} />)}
      </Menu>
    </section>
  );
}

function useIsBeside({ artifactVersionId }: PresentedAssistantArtifact): boolean {
  const { tabs, shown, isOpen } = usePane();
  const hasRoom = useStore(regions, ({ pane }) => pane === 'beside');
  const tab = isOpen && hasRoom ? tabs[shown] : undefined;
  return tab?.kind === 'artifact' && shownArtifactOf(tab.ref)?.artifactVersionId === artifactVersionId;
}

/** What the chat made of it last. */
function useNewest(chat: string, artifactId: string | undefined) {
  const newest = useStore(chats, all =>
    artifactId === undefined
      ? undefined
      : all.get(chat)?.messages.findLast(({ assistantArtifact: one }) => one?.artifactId === artifactId)
          ?.assistantArtifact,
  );
  return newest && shownArtifactOf(newest);
}

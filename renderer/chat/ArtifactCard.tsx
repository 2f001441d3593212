import { Suspense } from 'react';
import type { PresentedAssistantArtifact } from '../../core-adapter/run-stream/presentMessage.ts';
import { ArtifactActions } from '../artifacts/ArtifactActions.tsx';
import { artifactWords } from '../artifacts/artifactWords.ts';
import { shownArtifactOf } from '../artifacts/shownArtifact.ts';
import { Button } from '../design/Button.tsx';
import { FileIcon, GlobeIcon, type Icon, ImageIcon, SoundIcon } from '../design/icons.tsx';
import { useOffers } from '../page/offered.ts';
import { openView } from '../page/openView.ts';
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

/** What the reply brought. */
export function ArtifactCard({ chat, artifact }: { chat: string; artifact: PresentedAssistantArtifact }) {
  const speech = useSpeech();
  const { t } = speech;
  const { artifactParts } = useOffers();
  const { artifactKind, title, versionNumber, files, repair, preview, series, factsPending } = artifact;
  const state = useWords(artifactWords);
  const [kind, Icon] = KINDS[artifactKind] ?? (['kindOther', FileIcon] as const);
  const size = files.reduce((sum, { byteLength }) => sum + byteLength, 0);
  // The work of several answers counts on.
  const version = series?.versionNumber ?? versionNumber;
  const editor = series?.editedBy?.veskName;
  const facts = [
    t[kind],
    version > 1 && t.version(version),
    editor && state.editedBy(editor),
    files.length > 1 && t.files(files.length),
    size > 0 && fileSize(size, speech),
  ];
  const isRepairing = repair?.status === 'pending';
  const isBroken = preview?.currentAttempt?.status === 'failed';
  return (
    <section className="ArtifactCard" aria-label={title}>
      <span className="ArtifactCard-icon">
        <Icon />
      </span>
      <div>
        <p className="ArtifactCard-title">{title}</p>
        <p className="ArtifactCard-facts">{facts.filter(Boolean).join(' · ')}</p>
        {(isRepairing || isBroken) && (
          <p className="ArtifactCard-facts">{isRepairing ? state.repairing : state.broken}</p>
        )}
        {factsPending && <p className="ArtifactCard-facts">{state.unconfirmed}</p>}
        {series?.supersededBy && <Newer chat={chat} version={series.supersededBy} />}
        <ArtifactActions artifact={artifact} />
        <Suspense>
          {artifactParts.map(({ id, Part }) => (
            <Part key={id} chat={chat} artifact={artifact} />
          ))}
        </Suspense>
      </div>
    </section>
  );
}

type Superseding = NonNullable<NonNullable<PresentedAssistantArtifact['series']>['supersededBy']>;

/** Nobody should go on with an old version without knowing. */
function Newer({ chat, version }: { chat: string; version: Superseding }) {
  const t = useWords(artifactWords);
  const newest = chats
    .of(chat)
    .messages.findLast(({ assistantArtifact: one }) => one?.artifactId === version.artifactId)?.assistantArtifact;
  return (
    <p className="ArtifactCard-facts">
      {t.superseded}{' '}
      {newest && (
        <Button size="small" kind="quiet" onClick={() => openView('artifact', shownArtifactOf(newest))}>
          {t.showNewest}
        </Button>
      )}
    </p>
  );
}

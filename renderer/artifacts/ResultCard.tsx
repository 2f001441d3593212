import { type ReactNode, Suspense } from 'react';
import { withoutTurning } from '../../core-contracts/artifacts/library.ts';
import { useSpeech } from '../chat/state/useSpeech.ts';
import { IconButton } from '../design/IconButton.tsx';
import { type Icon, MoreIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { openView, usePane } from '../page/openView.ts';
import { regions } from '../page/sidebarPlace.ts';
import { useStore } from '../state/createStore.ts';
import { fileSize } from '../words/figures.ts';
import { sentences } from '../words/sentences.ts';
import { useWords } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';
import { ResultSheet } from './ResultSheet.tsx';
import { type ShownArtifact, shownArtifactOf } from './shownArtifact.ts';
import { useResult } from './useResult.ts';
import './ResultCard.css';

type Said = string | false | null | undefined;

export interface ResultCardProps {
  artifact: ShownArtifact;
  icon: Icon;
  /** What it is. */
  kind: string;
  facts?: readonly Said[];
  /** What one has to know before one goes on with it. They take the place of the facts. */
  notes?: readonly Said[];
  /** In the place of its first lines. */
  look?: ReactNode;
  /** After the words. */
  end?: ReactNode;
  /** Around those that each result has in its menu. */
  firstRows?: ReactNode;
  lastRows?: ReactNode;
}

/** Something that was made, in a chat. It is as high in every state: only its words change. */
export function ResultCard({ artifact, icon: Icon, kind, facts = [], notes = [], ...parts }: ResultCardProps) {
  const speech = useSpeech();
  const t = useWords(artifactWords);
  const { files } = artifact;
  const title = withoutTurning(artifact.title);
  const isBeside = useIsBeside(artifact);
  const { state, first, more } = useResult(artifact);
  const size = files.reduce((sum, { byteLength }) => sum + byteLength, 0);
  const about = [kind, isBeside && t.shownBeside, size > 0 && fileSize(size, speech.language), ...facts];
  const plain = about.filter(Boolean).join(' · ');
  const told = sentences(state?.isTrouble ? [state.text, ...notes] : [...notes, state?.text], speech);
  return (
    <section className="ResultCard" aria-label={title} data-beside={isBeside || undefined}>
      <div className="ResultCard-look">
        <Icon size={22} />
        <ResultSheet artifact={artifact} />
        <Suspense>{parts.look}</Suspense>
      </div>
      <div className="ResultCard-words">
        <button
          type="button"
          className="ResultCard-open"
          title={told || plain}
          onClick={() => openView('artifact', shownArtifactOf(artifact))}
        >
          {title}
        </button>
        <p role="status" data-told={told !== '' || undefined} data-trouble={state?.isTrouble || undefined}>
          {/* What it is, and that it is shown, is no news. */}
          {told || <span aria-live="off">{plain}</span>}
          <Suspense>{parts.end}</Suspense>
        </p>
      </div>
      <IconButton
        icon={first.icon}
        label={first.words}
        aria-disabled={first.isOff || undefined}
        onClick={() => first.isOff || first.run()}
      />
      <Menu align="end" trigger={<IconButton icon={MoreIcon} label={t.more} />}>
        {parts.firstRows}
        {more.map(({ id, words, icon, isOff, run }) => (
          <MenuItem key={id} icon={icon} disabled={isOff} onClick={run}>
            {words}
          </MenuItem>
        ))}
        {parts.lastRows}
      </Menu>
    </section>
  );
}

function useIsBeside({ artifactVersionId }: ShownArtifact): boolean {
  const { tabs, shown, isOpen } = usePane();
  const hasRoom = useStore(regions, ({ pane }) => pane === 'beside');
  const tab = isOpen && hasRoom ? tabs[shown] : undefined;
  return tab?.kind === 'artifact' && shownArtifactOf(tab.ref)?.artifactVersionId === artifactVersionId;
}

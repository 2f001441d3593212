import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { MoreIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { useWords } from '../words/useWords.ts';
import './ArtifactActions.css';
import { artifactWords } from './artifactWords.ts';
import type { ShownArtifact } from './shownArtifact.ts';
import { useResult } from './useResult.ts';

/** What the person can do with something that the assistant made, and what became of it on this computer. */
export function ArtifactActions({ artifact }: { artifact: ShownArtifact }) {
  const t = useWords(artifactWords);
  const { state, first, more } = useResult(artifact);
  return (
    <div className="ArtifactActions">
      <div className="ArtifactActions-row">
        <Button size="small" icon={first.icon} busy={first.isOff} onClick={first.run}>
          {first.words}
        </Button>
        <Menu trigger={<IconButton label={t.more} icon={MoreIcon} />}>
          {more.map(({ id, words, icon, isOff, run }) => (
            <MenuItem key={id} icon={icon} disabled={isOff} onClick={run}>
              {words}
            </MenuItem>
          ))}
        </Menu>
      </div>
      <div className="ArtifactActions-state" role="status">
        {state && <p data-trouble={state.isTrouble || undefined}>{state.text}</p>}
      </div>
    </div>
  );
}

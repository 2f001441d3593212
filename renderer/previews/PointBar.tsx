import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { Button } from '../design/Button.tsx';
import { PointerIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './PointBar.css';
import { pointing } from './pointed.ts';
import { pointingWords } from './pointingWords.ts';

/** Over a preview: the person says what should change by pointing at it. */
export function PointBar(of: { chat: string; artifact: ShownArtifact; isReady: boolean }) {
  const { chat, artifact, isReady } = of;
  const t = useWords(pointingWords);
  const phase = useStore(pointing, held => held.phase);
  const { artifactId, artifactVersionId, title } = artifact;
  const isOn = phase !== 'off';
  return (
    <div className="PointBar">
      <Button
        size="small"
        icon={PointerIcon}
        aria-pressed={isOn}
        disabled={!isReady && !isOn}
        onClick={() => (isOn ? pointing.end() : pointing.start({ chat, artifactId, artifactVersionId, title }))}
      >
        {t.point}
      </Button>
      <span role="status">{phase === 'pointing' && t.pointing}</span>
    </div>
  );
}

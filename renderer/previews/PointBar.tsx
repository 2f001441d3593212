import type { PreviewVersionStateV1 } from '../../core-adapter/artifacts/previewVersionState.ts';
import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import { Button } from '../design/Button.tsx';
import { PointerIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './PointBar.css';
import { otherSide, pointing, showInstead } from './pointed.ts';
import { pointingWords } from './pointingWords.ts';

export interface PointBarProps {
  chat: string;
  artifact: ShownArtifact;
  isReady: boolean;
  /** How it stands with the saved version while one sees an older one. */
  behind: PreviewVersionStateV1['state'] | null;
  /** Asks for the saved one again, where it doesn't come by itself. */
  again: (() => void) | null;
}

/** Says that one sees another version than the saved one. */
export function Behind({ behind, again }: Pick<PointBarProps, 'behind' | 'again'>) {
  const t = useWords(pointingWords);
  return (
    <>
      <span role="status">{behind && (behind === 'failed' ? t.olderStays : t.older)}</span>
      {behind && again && (
        <Button size="small" kind="quiet" onClick={again}>
          {t.lookAgain}
        </Button>
      )}
    </>
  );
}

/** Over a preview: the person says what should change by pointing at it. */
export function PointBar({ chat, artifact, isReady, behind, again }: PointBarProps) {
  const t = useWords(pointingWords);
  const phase = useStore(pointing, held => held.phase);
  const other = useStore(otherSide, held => held[artifact.artifactVersionId] ?? null);
  const isOn = phase !== 'off';
  return (
    <div className="PointBar">
      <Button
        size="small"
        icon={PointerIcon}
        aria-pressed={isOn}
        disabled={!isReady && !isOn}
        onClick={() => (isOn ? pointing.end() : pointing.start({ ...artifact, chat }))}
      >
        {t.point}
      </Button>
      {other && !isOn && (
        <Button size="small" kind="quiet" onClick={() => showInstead(artifact, other.page)}>
          {other.is === 'before' ? t.before : t.after}
        </Button>
      )}
      {phase === 'pointing' ? <span role="status">{t.pointing}</span> : <Behind behind={behind} again={again} />}
    </div>
  );
}

import type { PreviewHostProps } from '../artifacts/previewHosts.ts';
import { Button } from '../design/Button.tsx';
import { PointerIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { pointing } from './pointed.ts';
import { pointingWords } from './pointingWords.ts';
import { useShownVersion } from './useShownVersion.ts';

/** Over a page: the person says what should change by pointing at it. */
export function PointTool({ artifact, chat }: PreviewHostProps) {
  const t = useWords(pointingWords);
  const isOn = useStore(pointing, held => held.phase !== 'off');
  const { status, behind } = useShownVersion(artifact);
  const hasElements = artifact.files.some(({ mimeType }) => mimeType.startsWith('text/html'));
  if (chat === null || !hasElements) return null;
  return (
    <Button
      size="small"
      icon={PointerIcon}
      aria-pressed={isOn}
      disabled={!isOn && (status !== 'open' || behind !== null)}
      onClick={() => (isOn ? pointing.end() : pointing.start({ ...artifact, chat }))}
    >
      {t.point}
    </Button>
  );
}

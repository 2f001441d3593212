import { Button } from '../../../design/Button.tsx';
import { commonWords } from '../../../words/common.ts';
import { useWords } from '../../../words/useWords.ts';
import { componentWords } from './componentWords.ts';

/** Under the text that stands for what could not be shown now. */
export function DrawLater({
  why = 'drawLater',
  again,
}: {
  why?: 'drawLater' | 'widgetAway' | 'widgetBusy';
  again(): void;
}) {
  const t = useWords(componentWords);
  const { retry } = useWords(commonWords);
  return (
    <p className="Component-note">
      {t[why]}{' '}
      <Button size="small" kind="quiet" onClick={again}>
        {retry}
      </Button>
    </p>
  );
}

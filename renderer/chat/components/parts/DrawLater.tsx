import { Button } from '../../../design/Button.tsx';
import { commonWords } from '../../../words/common.ts';
import { useWords } from '../../../words/useWords.ts';
import { componentWords } from './componentWords.ts';

/** Under the text of a picture that could not be drawn now. */
export function DrawLater({ again }: { again(): void }) {
  const t = useWords(componentWords);
  const { retry } = useWords(commonWords);
  return (
    <p className="Component-note">
      {t.drawLater}{' '}
      <Button size="small" kind="quiet" onClick={again}>
        {retry}
      </Button>
    </p>
  );
}

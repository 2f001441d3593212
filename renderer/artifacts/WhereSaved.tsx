import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';

/** The folder for what is saved without a place of its own. */
export function WhereSaved() {
  const t = useWords(artifactWords);
  const { answer, again } = useAnswer(() => part(api.artifactNative.libraryRoot(), it => it.value));
  const choosing = useAction(() => api.artifactNative.chooseLibraryRoot());
  if (!answer) return null;
  return (
    <Card title={t.where}>
      <CardRow label={answer.displayPath} about={t.whereAbout}>
        <Button size="small" busy={choosing.isBusy} onClick={() => void choosing.run().then(again)}>
          {t.choose}
        </Button>
      </CardRow>
      <Refused refusal={choosing.refusal}>{t.notChosen}</Refused>
    </Card>
  );
}

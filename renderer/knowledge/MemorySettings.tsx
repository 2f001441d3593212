import { ifReads, record } from '../../shared/reading/read.ts';
import { bool } from '../../shared/reading/values.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Refused } from '../page/Answered.tsx';
import { part } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { knowledgeWords } from './knowledgeWords.ts';

const readSettings = record({ recallEnabled: ifReads(bool), autoCandidatesEnabled: ifReads(bool) }); // assumed

export function MemorySettings() {
  const t = useWords(knowledgeWords);
  const settings = useAnswer(() =>
    part(api.assistantMemory.settings(), body => readSettings(body['settings'] ?? body)),
  );
  const { shown, refusal, change } = useChanges(settings, part => api.assistantMemory.setSettings(part));
  // A Core that can't say how they stand has no switches here.
  if (shown?.recallEnabled === undefined && shown?.autoCandidatesEnabled === undefined) return null;
  const row = (key: keyof typeof shown, label: string) =>
    shown[key] !== undefined && (
      <CardRow label={label}>
        <Switch label={label} checked={shown[key]} onChecked={on => void change({ [key]: on })} />
      </CardRow>
    );
  return (
    <Card title={t.settings}>
      {row('recallEnabled', t.recall)}
      {row('autoCandidatesEnabled', t.candidates)}
      <Refused refusal={refusal}>{t.notDone}</Refused>
    </Card>
  );
}

import { record } from '../../shared/reading/read.ts';
import { bool } from '../../shared/reading/values.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { knowledgeWords } from './knowledgeWords.ts';

const readSettings = record({ recallEnabled: bool, autoCandidatesEnabled: bool }); // assumed

export function MemorySettings() {
  const t = useWords(knowledgeWords);
  const { answer, again } = useAnswer(() =>
    part(api.assistantMemory.settings(), body => readSettings(body['settings'] ?? body)),
  );
  const saving = useAction(api.assistantMemory.setSettings);
  // A Core that can't say how they stand has no switches here.
  if (!answer) return null;
  const row = (key: keyof typeof answer, label: string) => (
    <CardRow label={label}>
      <Switch
        label={label}
        checked={answer[key]}
        disabled={saving.isBusy}
        onChecked={on => void saving.run({ [key]: on }).then(again)}
      />
    </CardRow>
  );
  return (
    <Card title={t.settings}>
      {row('recallEnabled', t.recall)}
      {row('autoCandidatesEnabled', t.candidates)}
      <Refused refusal={saving.refusal}>{t.notDone}</Refused>
    </Card>
  );
}

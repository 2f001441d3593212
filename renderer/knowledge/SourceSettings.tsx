import { KNOWLEDGE_SOURCE_KINDS } from '../../core-contracts/knowledge/sources.ts';
import { isRecord, record } from '../../shared/reading/read.ts';
import { object } from '../../shared/reading/values.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { sourceWords } from './sourceWords.ts';

const readSettings = record({ sourceKinds: object }); // assumed

/** Which kinds of sources answers may draw on. */
export function SourceSettings() {
  const t = useWords(sourceWords);
  const { answer, again } = useAnswer(() =>
    part(api.knowledgeBase.settings(), body => readSettings(isRecord(body['settings']) ? body['settings'] : body)),
  );
  const saving = useAction(api.knowledgeBase.setSettings);
  const told = KNOWLEDGE_SOURCE_KINDS.filter(kind => typeof answer?.sourceKinds[kind] === 'boolean');
  // A Core that can't say how they stand has no switches here.
  if (!answer || told.length === 0) return null;
  return (
    <Card title={t.kinds}>
      {told.map(kind => (
        <CardRow key={kind} label={t[`kind_${kind}`]}>
          <Switch
            label={t[`kind_${kind}`]}
            checked={answer.sourceKinds[kind] === true}
            disabled={saving.isBusy}
            onChecked={on => void saving.run({ sourceKinds: { [kind]: on } }).then(again)}
          />
        </CardRow>
      ))}
      <Refused refusal={saving.refusal}>{t.notDone}</Refused>
    </Card>
  );
}

import { KNOWLEDGE_SOURCE_KINDS } from '../../core-contracts/knowledge/sources.ts';
import { isRecord, record } from '../../shared/reading/read.ts';
import { object } from '../../shared/reading/values.ts';
import { Card, CardRow } from '../design/Card.tsx';
import { Switch } from '../design/Switch.tsx';
import { Refused } from '../page/Answered.tsx';
import { part } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { sourceWords } from './sourceWords.ts';

const readSettings = record({ sourceKinds: object }); // assumed

/** Which kinds of sources answers may draw on. */
export function SourceSettings() {
  const t = useWords(sourceWords);
  const kinds = useAnswer(() =>
    part(
      api.knowledgeBase.settings(),
      body => readSettings(isRecord(body['settings']) ? body['settings'] : body)?.sourceKinds,
    ),
  );
  const { shown, refusal, change } = useChanges(kinds, sourceKinds => api.knowledgeBase.setSettings({ sourceKinds }));
  const told = KNOWLEDGE_SOURCE_KINDS.filter(kind => typeof shown?.[kind] === 'boolean');
  // A Core that can't say how they stand has no switches here.
  if (!shown || told.length === 0) return null;
  return (
    <Card title={t.kinds}>
      {told.map(kind => (
        <CardRow key={kind} label={t[`kind_${kind}`]}>
          <Switch
            label={t[`kind_${kind}`]}
            checked={shown[kind] === true}
            onChecked={on => void change({ [kind]: on })}
          />
        </CardRow>
      ))}
      <Refused refusal={refusal}>{t.notDone}</Refused>
    </Card>
  );
}

import { type FormEvent, useEffect, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { Card } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { TextField } from '../design/TextField.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { modelProblems, modelWords } from './modelWords.ts';
import './LocalModelCard.css';

const { localRunner } = api;

/** The model on this computer that works in folders which nothing may leave. */
export function LocalModelCard() {
  const t = useWords(modelWords);
  const problems: Partial<Record<string, string>> = useWords(modelProblems);
  const held = useAnswer(async () => {
    const answer = await operationAnswer(localRunner.getLocalModel());
    return answer ?? { endpoint: '', model: '' };
  });
  const saving = useAction((model: { endpoint: string; model: string } | null) =>
    operationAnswer(localRunner.setLocalModel(model)),
  );
  const [endpoint, setEndpoint] = useState('');
  const [model, setModel] = useState('');
  const { answer } = held;
  useEffect(() => {
    if (!answer) return;
    setEndpoint(answer.endpoint);
    setModel(answer.model);
  }, [answer]);

  async function save(event: FormEvent) {
    event.preventDefault();
    const isEmpty = endpoint.trim() === '' && model.trim() === '';
    if (await saving.run(isEmpty ? null : { endpoint, model })) held.again();
  }
  const problem = problems[saving.refusal?.code ?? ''];
  const isForModel = saving.refusal?.code === 'local_model_name_invalid';
  return (
    <Card title={t.title} about={t.about}>
      <form className="LocalModelCard" onSubmit={event => void save(event)}>
        <TextField
          label={t.endpoint}
          value={endpoint}
          onValue={setEndpoint}
          placeholder="http://127.0.0.1:11434"
          error={isForModel ? null : problem}
        />
        <TextField label={t.model} value={model} onValue={setModel} error={isForModel ? problem : null} />
        <Button type="submit" busy={saving.isBusy}>
          {t.save}
        </Button>
      </form>
      {saving.answer && !saving.refusal && (
        <Notice kind="good">{saving.answer.restartRequired ? t.savedForNextStart : t.saved}</Notice>
      )}
      <Refused refusal={problem ? null : (saving.refusal ?? held.refusal)}>{t.notUsable}</Refused>
    </Card>
  );
}

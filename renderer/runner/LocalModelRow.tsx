import { type FormEvent, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { ModelIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { OpeningRow } from '../design/Rows.tsx';
import { TextField } from '../design/TextField.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { modelProblems, modelWords } from './modelWords.ts';
import './LocalModelRow.css';

const { localRunner } = api;

/** The model on this computer that works in folders which nothing may leave. */
export function LocalModelRow() {
  const t = useWords(modelWords);
  const problems: Partial<Record<string, string>> = useWords(modelProblems);
  const held = useAnswer(async () => {
    const answer = await operationAnswer(localRunner.getLocalModel());
    return answer ?? { endpoint: '', model: '' };
  });
  const saving = useAction((model: { endpoint: string; model: string } | null) =>
    operationAnswer(localRunner.setLocalModel(model)),
  );
  /** Null until something is typed. */
  const [typed, setTyped] = useState<{ endpoint: string; model: string } | null>(null);
  const written = typed ?? held.answer ?? { endpoint: '', model: '' };
  const { endpoint, model } = written;

  async function save(event: FormEvent) {
    event.preventDefault();
    const isEmpty = endpoint.trim() === '' && model.trim() === '';
    if (!(await saving.run(isEmpty ? null : { endpoint, model }))) return;
    await held.again();
    setTyped(now => (now === typed ? null : now));
  }
  const problem = problems[saving.refusal?.code ?? ''];
  const isForModel = saving.refusal?.code === 'local_model_name_invalid';
  return (
    <OpeningRow icon={ModelIcon} title={t.title} about={t.about} end={held.answer && (held.answer.model || t.none)}>
      <form className="LocalModelRow" onSubmit={event => void save(event)}>
        <p className="LocalModelRow-about">{t.explained}</p>
        <TextField
          label={t.endpoint}
          value={endpoint}
          onValue={value => setTyped({ ...written, endpoint: value })}
          placeholder="http://127.0.0.1:11434"
          error={isForModel ? null : problem}
        />
        <TextField
          label={t.model}
          value={model}
          onValue={value => setTyped({ ...written, model: value })}
          error={isForModel ? problem : null}
        />
        <Button type="submit" busy={saving.isBusy}>
          {t.save}
        </Button>
      </form>
      {saving.answer && !saving.refusal && (
        <Notice kind="good">{saving.answer.restartRequired ? t.savedForNextStart : t.saved}</Notice>
      )}
      <Refused refusal={problem ? null : (saving.refusal ?? held.refusal)}>{t.notUsable}</Refused>
    </OpeningRow>
  );
}

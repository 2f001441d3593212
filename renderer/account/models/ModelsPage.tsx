import { readModelAvailability } from '../../../core-adapter/account/modelAvailability.ts';
import type { ModelOption } from '../../../core-adapter/account/modelSelection.ts';
import { modelChoice } from '../../chat/state/stores.ts';
import { Card, Section } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { modelWords } from './modelWords.ts';
import './ModelsPage.css';
import { NewChats } from './NewChats.tsx';
import { OwnModels } from './OwnModels.tsx';
import { Subtasks } from './Subtasks.tsx';

export function ModelsPage() {
  const t = useWords(modelWords);
  const options = useAnswer(() => api.modelSelection.getOptions());
  const own = ({ options: all }: { options: readonly ModelOption[] }) => all.filter(({ source }) => source === 'user');
  const readOwn = async () => {
    modelChoice.renew();
    const now = await options.again();
    return now && own(now);
  };
  return (
    <>
      <Card title={t.choice}>
        <Answered of={options} lines={6}>
          {({ options, selectionResetReason: why }) => {
            const visible = options.filter(({ hidden }) => !hidden);
            return (
              <>
                {why && <Notice>{t[`reset_${why}`]}</Notice>}
                <NewChats options={visible} />
                <Subtasks options={visible} />
              </>
            );
          }}
        </Answered>
      </Card>
      {options.answer && <OwnModels models={own(options.answer)} again={readOwn} />}
      <Availability />
    </>
  );
}

function Availability() {
  const t = useWords(modelWords);
  const states = useAnswer(() =>
    part(api.modelSelection.getAvailability(), ({ payload }) => readModelAvailability(payload)?.models),
  );
  return (
    <Section title={t.availability}>
      <Answered of={states} lines={5}>
        {models =>
          models.length === 0 ? (
            <Nothing>{t.noModels}</Nothing>
          ) : (
            <Rows>
              {models.map(({ modelId, displayLabel, availability: { state, latencyMs } }) => (
                <Row
                  key={modelId}
                  title={displayLabel}
                  end={
                    <span className="ModelsPage-state" data-state={state}>
                      {[t[state], latencyMs !== null && state !== 'unavailable' && t.answersIn(latencyMs / 1_000)]
                        .filter(Boolean)
                        .join(' · ')}
                    </span>
                  }
                />
              ))}
            </Rows>
          )
        }
      </Answered>
    </Section>
  );
}

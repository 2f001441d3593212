import { readDelegationSettings } from '../../../core-adapter/account/modelRoutingPreferences.ts';
import type { ModelOption } from '../../../core-adapter/account/modelSelection.ts';
import { SUBTASK_EFFORT_LEVELS } from '../../../core-contracts/account/modelValues.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useChanges } from '../../page/useChanges.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { modelWords } from './modelWords.ts';

/** Nothing is chosen: the chat's own model, and Core's own measure. */
const SAME = '';
const ask = (call: { method: string; body?: object }) =>
  part(api.modelSelection.preference({ scope: 'subtask', ...call }), ({ payload }: IpcAnswer) => {
    const read = readDelegationSettings(payload);
    if (!read) return null;
    const { subtaskModel, subtaskEffort, modelAvailable } = read.account;
    return { subtaskModel, subtaskEffort: subtaskEffort ?? read.effective.subtaskEffort, modelAvailable };
  });

/** Which model works on the subtasks that an agent hands off, and how thoroughly. */
export function Subtasks({ options }: { options: readonly ModelOption[] }) {
  const t = useWords(modelWords);
  const asked = useAnswer(() => ask({ method: 'GET' }));
  // Each choice stands for itself, so that nothing is undone that was changed on another device.
  const { shown, isBusy, refusal, change } = useChanges(asked, body => ask({ method: 'PUT', body }));
  return (
    <Answered of={asked} lines={2}>
      {first => {
        const { subtaskModel, subtaskEffort, modelAvailable } = shown ?? first;
        const isListed = options.some(({ modelId }) => modelId === subtaskModel);
        const models = [
          { value: SAME, label: t.sameModel },
          ...options.map(one => ({ value: one.modelId, label: one.displayLabel })),
          ...(subtaskModel && !isListed ? [{ value: subtaskModel, label: subtaskModel }] : []),
        ];
        return (
          <>
            <CardRow label={t.subtasks} about={t.subtasksAbout}>
              <Select
                label={t.subtasks}
                value={subtaskModel ?? SAME}
                options={models}
                onValue={next => void change({ subtaskModel: next || null })}
              />
            </CardRow>
            <CardRow label={t.subtaskEffort} about={t.subtaskEffortAbout}>
              <Select
                label={t.subtaskEffort}
                value={subtaskEffort}
                options={SUBTASK_EFFORT_LEVELS.map(value => ({ value, label: t[value] }))}
                onValue={next => void change({ subtaskEffort: next })}
              />
            </CardRow>
            {subtaskModel && !isBusy && !modelAvailable && <Notice kind="warning">{t.chosenAway}</Notice>}
            <Refused refusal={refusal}>{t.notSaved}</Refused>
          </>
        );
      }}
    </Answered>
  );
}

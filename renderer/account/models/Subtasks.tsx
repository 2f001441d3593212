import { readDelegationSettings } from '../../../core-adapter/account/modelRoutingPreferences.ts';
import type { ModelOption } from '../../../core-adapter/account/modelSelection.ts';
import { SUBTASK_EFFORT_LEVELS } from '../../../core-contracts/account/modelValues.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { modelWords } from './modelWords.ts';

/** Nothing is chosen: the chat's own model, and Core's own measure. */
const SAME = '';
const delegation = ({ payload }: IpcAnswer) => readDelegationSettings(payload);

/** Which model works on the subtasks that an agent hands off, and how thoroughly. */
export function Subtasks({ options }: { options: readonly ModelOption[] }) {
  const t = useWords(modelWords);
  const asked = useAnswer(() => part(api.modelSelection.preference({ scope: 'subtask', method: 'GET' }), delegation));
  const saving = useAction((change: object) =>
    part(api.modelSelection.preference({ scope: 'subtask', method: 'PUT', body: change }), delegation),
  );
  return (
    <Answered of={asked} lines={2}>
      {first => {
        const saved = saving.answer;
        const isNewer = saved && saved.account.revision >= first.account.revision;
        const { account, effective } = isNewer ? saved : first;
        const { subtaskModel, subtaskEffort, revision, modelAvailable } = account;
        const save = async (change: object) => {
          // When it is refused, it was most often changed on another device meanwhile.
          if (!(await saving.run({ ...change, expectedRevision: revision }))) asked.again();
        };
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
                disabled={saving.isBusy}
                onValue={next => void save({ subtaskModel: next || null })}
              />
            </CardRow>
            <CardRow label={t.subtaskEffort} about={t.subtaskEffortAbout}>
              <Select
                label={t.subtaskEffort}
                value={subtaskEffort ?? effective.subtaskEffort}
                options={SUBTASK_EFFORT_LEVELS.map(value => ({ value, label: t[value] }))}
                disabled={saving.isBusy}
                onValue={next => void save({ subtaskEffort: next })}
              />
            </CardRow>
            {subtaskModel && !modelAvailable && <Notice kind="warning">{t.chosenAway}</Notice>}
            <Refused refusal={saving.refusal}>{t.notSaved}</Refused>
          </>
        );
      }}
    </Answered>
  );
}

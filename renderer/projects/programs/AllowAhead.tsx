import { useState } from 'react';
import {
  LOCAL_TASK_SCOPE_OPERATIONS,
  sanitizeTaskScopeOffer,
  type TaskScopeGrant,
  type TaskScopeOfferV1,
} from '../../../core-contracts/runner/approvals/taskScope.ts';
import { sameJson } from '../../../shared/json.ts';
import { FormDialog } from '../../design/FormDialog.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import { ruleWords } from '../../runner/approvals/approvalWords.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { aheadWords } from './programWords.ts';

const { localRunner } = api;
type Operation = TaskScopeOfferV1['operations'][number];

/** Null where a place makes no sense. Nothing written stands for the whole folder. */
export function scopeOf(places: string, operations: readonly Operation[]): TaskScopeOfferV1 | null {
  const patterns = places.split(/[,，、\n]/).flatMap(place => place.trim() || []);
  const scopes = (patterns.length > 0 ? patterns : ['**']).map(pattern => ({
    area: /^[~/]/.test(pattern) ? 'outside' : 'folder',
    pattern,
  }));
  return sanitizeTaskScopeOffer({ scopes, operations });
}

/** The person says beforehand where a task may work without a question. The system's box names it once more. */
export function AllowAhead({ runId, rootId, onClose }: { runId: string; rootId: string; onClose(): void }) {
  const t = useWords(aheadWords);
  const rules = useWords(ruleWords);
  const [places, setPlaces] = useState('');
  const [operations, setOperations] = useState<readonly Operation[]>(['write']);
  const scope = scopeOf(places, operations);
  const asking = useAction(
    async (wanted: TaskScopeOfferV1) => {
      const asked = await operationAnswer(localRunner.requestTaskScope(runId, rootId, wanted));
      if (isRefusal(asked)) return asked;
      const decided = await operationAnswer(localRunner.decideApproval(asked.approvalId, { approve: true }));
      // Then its card comes later than the answer, and stands in the chat of the task.
      return isRefusal(decided) && decided.code !== 'approval_not_found' ? decided : { isAsked: true };
    },
    async wanted => {
      const now = await operationAnswer(localRunner.listTaskScopes(runId, rootId));
      const isIt = ({ state, scopes, operations }: TaskScopeGrant) =>
        state === 'active' && sameJson([scopes, operations], [wanted.scopes, wanted.operations]);
      return isRefusal(now) ? null : now.some(isIt) && { isAsked: true };
    },
  );
  const isDeclined = asking.refusal?.code === 'approval_native_dialog_cancelled';
  return (
    <FormDialog
      className="AllowAhead"
      title={t.title}
      about={t.about}
      verb={t.verb}
      isWhole={scope !== null}
      onClose={onClose}
      onSend={async () => void (scope && (await asking.run(scope)) && onClose())}
    >
      <TextField label={t.places} hint={t.placesHint} value={places} onValue={setPlaces} autoFocus />
      <fieldset>
        <legend>{t.operations}</legend>
        {LOCAL_TASK_SCOPE_OPERATIONS.map(operation => (
          <label key={operation}>
            <input
              type="checkbox"
              checked={operations.includes(operation)}
              onChange={({ target }) =>
                setOperations(held => (target.checked ? [...held, operation] : held.filter(one => one !== operation)))
              }
            />
            {rules[operation]}
          </label>
        ))}
      </fieldset>
      <Refused refusal={isDeclined ? null : asking.refusal}>{t.notAllowed}</Refused>
    </FormDialog>
  );
}

import type { SuggestedRule } from '../../../window-contract/requests/runner/runner.ts';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { AnswerPartProps } from '../../page/slots.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { rememberWords } from './heldWords.ts';
import './RememberRules.css';

const { localRunner } = api;

/** What the person let once, by run: only of those that ended while this window was open. */
const suggested = createStore<{ byRun: ReadonlyMap<string, readonly SuggestedRule[]> }>({ byRun: new Map() });

const keep = (runId: string, change: (held: readonly SuggestedRule[]) => readonly SuggestedRule[]) =>
  suggested.set(({ byRun }) => ({ byRun: new Map([...byRun, [runId, change(byRun.get(runId) ?? [])]]) }));

async function load(runId: string) {
  const before = suggested.get().byRun.get(runId);
  const rules = await ask(operationAnswer(localRunner.suggestedRules(runId)));
  // An answer from before something was remembered would offer it again.
  if (isRefusal(rules) || before !== suggested.get().byRun.get(runId)) return;
  keep(runId, () => rules);
}

localRunner.onAgent(({ runId, kind }) => void (runId && kind === 'agent.run.finished' && load(runId)));

/** One box for all that was asked during a task, so that the next one goes on by itself. */
export function RememberRules({ runId }: AnswerPartProps) {
  const t = useWords(rememberWords);
  const rules = useStore(suggested, ({ byRun }) => byRun.get(runId));
  const remembering = useAction(async (chosen: readonly SuggestedRule[]) => {
    for (const rootId of new Set(chosen.map(one => one.rootId))) {
      const ofFolder = chosen.filter(one => one.rootId === rootId).map(({ rule }) => rule);
      const answer = await operationAnswer(localRunner.rememberRuleBatch(runId, rootId, ofFolder));
      if (isRefusal(answer)) {
        // What is offered may have changed since.
        void load(runId);
        return answer;
      }
      keep(runId, rules => rules.filter(one => one.rootId !== rootId));
    }
    // There may be more than go into one box.
    void load(runId);
    return { isRemembered: true };
  });
  if (!rules || rules.length === 0) return null;
  const isDeclined = remembering.refusal?.code === 'approval_native_dialog_cancelled';
  return (
    <div className="RememberRules">
      <Button size="small" busy={remembering.isBusy} onClick={() => void remembering.run(rules)}>
        {t.remember(rules.length)}
      </Button>
      <Refused refusal={isDeclined ? null : remembering.refusal}>{t.notRemembered}</Refused>
    </div>
  );
}

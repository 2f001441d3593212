import { useState } from 'react';
import { sameJson } from '../../../shared/json.ts';
import { firstValue } from '../../../shared/reading/loose.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { Tabs } from '../../design/Tabs.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { isSo, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import './Elsewhere.css';
import { elsewhereWords, stateWords } from './elsewhereWords.ts';
import { callNode, statusOfNode } from './remoteCalls.ts';

const TOOLS = {
  tasks: 'app.runs.list',
  programs: 'app.processes.list',
  changes: 'app.changes.list',
  logs: 'app.logs.tail',
} as const;
type List = keyof typeof TOOLS;
const LISTS = Object.keys(TOOLS) as List[];

/** In place of files that another computer keeps: what goes on there. */
export function Elsewhere({ nodeId }: { nodeId: string | undefined }) {
  const t = useWords(elsewhereWords);
  return (
    <div className="Elsewhere">
      <Nothing>{t.elsewhere}</Nothing>
      <OnNode nodeId={nodeId} />
    </div>
  );
}

/** What VeskBrell does on that computer, where it may be seen. */
export const OnNode = ({ nodeId }: { nodeId: string | undefined }) =>
  nodeId === undefined ? null : <Node key={nodeId} nodeId={nodeId} />;

function Node({ nodeId }: { nodeId: string }) {
  const t = useWords(elsewhereWords);
  const status = useAnswer(() => statusOfNode(api.core, nodeId), nodeId);
  const [list, setList] = useState<List>('tasks');
  // The service doesn't offer it.
  if (status.refusal?.status === 404) return null;
  return (
    <Card title={t.there}>
      <Answered of={status}>
        {({ connected, allowRemoteControl }) =>
          connected && allowRemoteControl !== false ? (
            <div className="Elsewhere-lists">
              <Tabs<List>
                label={t.there}
                value={list}
                onValue={setList}
                tabs={LISTS.map(value => ({ value, label: t[value] }))}
              >
                <Items key={list} nodeId={nodeId} list={list} />
              </Tabs>
            </div>
          ) : (
            <CardRow label={connected ? t.notAllowed : t.away}>
              <Button size="small" busy={status.isAsking} onClick={status.again}>
                {t.look}
              </Button>
            </CardRow>
          )
        }
      </Answered>
    </Card>
  );
}

/** That computer's VeskBrell may be newer or older: of what it tells, the words are shown. */
const words = (item: JsonRecord) => ({
  title: firstValue(item, 'goal title command path message text name runId processId', text()),
  state: firstValue(item, 'state lifecycle change level', text()),
});
const OVER = new Set(['completed', 'succeeded', 'failed', 'cancelled', 'finished', 'exited', 'timed_out', 'lost']);
/** What ends it, where it can be ended. */
function stopOf(list: List, item: JsonRecord) {
  const runId = list === 'tasks' && firstValue(item, 'runId', text());
  const processId = list === 'programs' && firstValue(item, 'processId', text());
  if (OVER.has(words(item).state ?? '')) return null;
  if (runId) return { tool: 'app.run.cancel', given: { runId } };
  return processId ? { tool: 'app.process.stop', given: { processId } } : null;
}

function Items({ nodeId, list }: { nodeId: string; list: List }) {
  const t = useWords(elsewhereWords);
  const states: Partial<Record<string, string>> = useWords(stateWords);
  const seen = useAnswer(() => callNode(api.core, { kind: 'observe', nodeId, tool: TOOLS[list] }), `${nodeId} ${list}`);
  const [isWaiting, setWaiting] = useState(false);
  const stopping = useAction(
    (stop: { tool: string; given: object }) =>
      callNode(api.core, { kind: 'control', nodeId, ...stop, waits: setWaiting }),
    // What still goes on may be about to end, and every Stop counts.
    async stop =>
      (await isSo(seen.again, ({ items }) => !items.some(item => sameJson(stopOf(list, item), stop)))) || undefined,
  );
  return (
    <>
      <Refused refusal={stopping.refusal} known={stopping.refusal?.error}>
        {t.notStopped}
      </Refused>
      {stopping.isBusy && isWaiting && <Nothing>{t.waits}</Nothing>}
      <Answered of={seen}>
        {({ items, truncated, redactions }) => (
          <>
            {items.length === 0 && <Nothing>{t.nothing}</Nothing>}
            {items.map((item, at) => {
              const { title = '', state } = words(item);
              const stop = stopOf(list, item);
              return (
                // biome-ignore lint/suspicious/noArrayIndexKey: nothing is known of them that names each.
                <CardRow key={at} label={title} about={states[state ?? ''] ?? state}>
                  {stop && (
                    <Button
                      size="small"
                      busy={stopping.isBusy}
                      onClick={() => void stopping.run(stop).then(seen.again)}
                    >
                      {t.stop}
                    </Button>
                  )}
                </CardRow>
              );
            })}
            {truncated && <Nothing>{t.more}</Nothing>}
            {redactions > 0 && <Nothing>{t.hidden}</Nothing>}
            <div className="Card-row">
              <Button size="small" busy={seen.isAsking} onClick={seen.again}>
                {t.look}
              </Button>
            </div>
          </>
        )}
      </Answered>
    </>
  );
}

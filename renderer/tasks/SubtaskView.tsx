import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Markdown } from '../markdown/Markdown.tsx';
import { Answered } from '../page/Answered.tsx';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useStore } from '../state/createStore.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { subtasks } from './stores.ts';
import { lookAtSubtask } from './subtaskLook.ts';
import { subtaskWords } from './subtaskWords.ts';
import './TaskView.css';

const readRef = record({ taskId: text(200), chat: text(512) });

/** What a subtask does, what it reports, and what it made of what the person added. */
export default function SubtaskView({ of }: ViewProps) {
  const ref = readRef(of);
  return ref ? <Subtask {...ref} /> : null;
}

function Subtask({ taskId, chat }: { taskId: string; chat: string }) {
  const t = useWords(subtaskWords);
  const language = useLanguage();
  const going = useStore(subtasks, held => held.going.find(one => one.taskId === taskId));
  const isKnown = useStore(subtasks, held => held.read.has(chat));
  const look = useAnswer(() => lookAtSubtask(taskId, chat), `${taskId} ${going?.subagent.revision}`);
  return (
    <div className="TaskView">
      {isKnown && <p className="TaskView-state">{going ? t.working : t.ended}</p>}
      <Answered of={look} lines={5}>
        {({ steps, report, changes, wakes }) => (
          <>
            {report && <Markdown text={report} />}
            <section>
              <h2>{t.steps}</h2>
              {steps.length === 0 && <p>{t.noSteps}</p>}
              <ol>
                {steps.map((step, at) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: steps stay where they are, and may repeat.
                  <li key={at}>{step}</li>
                ))}
              </ol>
            </section>
            {changes.length > 0 && (
              <section>
                <h2>{t.youAdded}</h2>
                {changes.map(({ changeId, state, words }) => (
                  <p key={changeId}>
                    {words} <small>{t[state]}</small>
                  </p>
                ))}
              </section>
            )}
            {wakes.length > 0 && (
              <section>
                <h2>{t.wentOn}</h2>
                {wakes.map(({ summary, createdAt }) => (
                  <p key={createdAt + summary}>
                    {summary} <small>{new Date(createdAt).toLocaleTimeString(language, { timeStyle: 'short' })}</small>
                  </p>
                ))}
              </section>
            )}
          </>
        )}
      </Answered>
    </div>
  );
}

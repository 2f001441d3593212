/** The helpers of a run, which work beside the chat for a minute and hear what the user adds meanwhile. */
import type { Clock } from '../../../shared/clock.ts';
import { idOf, type Run, turnOf } from '../runs/run.ts';
import type { Runs } from '../runs/runs.ts';
import { iso } from '../server/accounts.ts';
import type { Records } from '../server/records.ts';

const LASTS_MS = 60_000;
const HEARS_AFTER_MS = 4_000;
const STEP_MS = 8_000;
const TITLES = [
  { en: 'Compare the trains', zh: '比较车次' },
  { en: 'Look at the weather', zh: '查看天气' },
];
const STEPS = {
  en: ['Looked for sources', 'Read three pages', 'Compared what they say'],
  zh: ['查找来源', '阅读了三个网页', '比较了各方说法'],
};
const REPORT = {
  en: 'The **9:12** is the best: no changes, and rain only in the evening.',
  zh: '最合适的是 **9:12** 那一班：不用换乘，傍晚才下雨。',
};

interface Said {
  conversationId: string;
  clientMessageId: unknown;
  text: unknown;
  at: string;
}
type Subtask = ReturnType<ReturnType<typeof openSubtasks>['in']>[number];

export const subtaskIdOf = (runId: string, at: number) => idOf(runId, 'stask', at);

export function openSubtasks({ records, clock, runs }: { records: Records; clock: Clock; runs: Pick<Runs, 'of'> }) {
  const said = records.listed<Said>('added');
  const stopped = records.listed<{ at: string }>('subtasks-stopped');

  /** Only the first one has to do with what the user adds. */
  function eventsOf({ run }: Run, at: number) {
    const added = said
      .all()
      .filter(one => at === 0 && one.conversationId === run.conversationId && one.at >= run.createdAt);
    return added.flatMap(one => {
      const changeId = `change:${one.clientMessageId}`;
      const heardAt = Date.parse(one.at) + HEARS_AFTER_MS;
      const change = { changeId, interjectionIds: [`added:${one.clientMessageId}`] };
      return [
        { kind: 'scope_change', createdAt: one.at, payload: change },
        ...(heardAt <= clock.now()
          ? [{ kind: 'scope_ack', createdAt: iso(heardAt), payload: { changeId, outcome: 'applied' } }]
          : []),
      ];
    });
  }

  const ofRun = (run: Run) =>
    TITLES.map((title, at) => {
      const taskId = subtaskIdOf(run.run.runId, at);
      const events = eventsOf(run, at);
      const { runId: parentRunId, conversationId, createdAt: startedAt } = run.run;
      const end = stopped.get(taskId)?.at ?? iso(Date.parse(startedAt) + LASTS_MS);
      const isOver = Date.parse(end) <= clock.now();
      const subtaskStatus = stopped.get(taskId) ? 'stopped' : isOver ? 'completed' : 'running';
      const language = turnOf(run, () => '').chinese ? 'zh' : 'en';
      const workedMs = Math.min(clock.now(), Date.parse(end)) - Date.parse(startedAt);
      const steps = STEPS[language].slice(0, Math.floor(workedMs / STEP_MS));
      return {
        taskId,
        parentRunId,
        conversationId,
        startedAt,
        subtaskStatus,
        events,
        steps,
        title: title[language],
        report: subtaskStatus === 'completed' ? REPORT[language] : null,
        endedAt: isOver ? end : null,
        revision: 1 + events.length + steps.length + (isOver ? 1 : 0),
      };
    });
  const all = (userId: string) =>
    runs
      .of(userId, 20)
      .filter(run => run.script === 'subtasks')
      .flatMap(ofRun);

  return {
    said,
    in: (conversationId: string, userId: string) => all(userId).filter(one => one.conversationId === conversationId),
    get: (taskId: string, userId: string) => all(userId).find(one => one.taskId === taskId) ?? null,
    stop: (taskId: string) => stopped.put(taskId, { at: iso(clock.now()) }),
  };
}

/** As the list of a conversation's work tells it. */
export const toldSubtask = ({ events, steps: _steps, report: _report, ...task }: Subtask) => ({
  ...task,
  type: 'conversation.background_task.v1',
  kind: 'subagent',
  location: 'cloud',
  terminalCode: null,
  status: task.endedAt ? 'completed' : 'running',
  updatedAt: task.endedAt ?? events.at(-1)?.createdAt ?? task.startedAt,
  cost: { spentMicroUsd: 1_200, limitMicroUsd: 50_000, usageUnknownAttempts: 0 },
});

/** Goals that are pursued over several rounds, with questions to the user between them. */
import type { CONTINUOUS_TASK_CONTROL_ACTIONS } from '../../../core-contracts/tasks/continuousTask.ts';
import type { Clock } from '../../../shared/clock.ts';
import { idOf, type Run, turnOf } from '../runs/run.ts';
import type { Runs } from '../runs/runs.ts';
import { hex, iso } from '../server/accounts.ts';
import type { Records } from '../server/records.ts';

type Action = (typeof CONTINUOUS_TASK_CONTROL_ACTIONS)[number] | 'interject';
interface Act {
  eventId: string;
  taskId: string;
  at: number;
  action: Action;
  text?: string;
  clientMessageId?: string;
}

const ROUND_MS = 8_000;
/** What each stage waits for; a round of work ends by itself. */
const STAGES: readonly (Action | 'work')[] = [
  ...(['confirm_criteria', 'work', 'interject', 'work', 'extend_budget', 'work', 'mark_manual_met'] as const),
];
const CRITERIA = [
  { key: 'trains', check: 'record', afterRounds: 1, en: 'The trains are compared', zh: '已比较车次' },
  { key: 'list', check: 'file', afterRounds: 3, en: 'The packing list is written', zh: '已写好行李清单' },
  { key: 'plan', check: 'manual', afterRounds: Infinity, en: 'You like the plan', zh: '你满意这个计划' },
];
const DID = [
  { en: 'Compared six trains', zh: '比较了六趟车次' },
  { en: 'Looked for places to stay', zh: '查找了住处' },
  { en: 'Wrote the packing list', zh: '写好了行李清单' },
];
const CHOICES = { en: ['The old harbour', 'The lighthouse'], zh: ['老港口', '灯塔'] };
const ENDS: Partial<Record<Action, readonly [status: string, reason: string]>> = {
  stop: ['stopped', 'user_stopped'],
  accept: ['completed', 'user_accepted_current'],
  decline_budget: ['stopped', 'budget_declined'],
};

/** Where a goal stands after all that was done. */
function stateOf(start: number, acts: readonly Act[], now: number) {
  let [stage, since] = [0, start];
  let pausedAt: number | null = null;
  let end: { status: string; reason: string; at: number } | null = null;
  let budget = 500_000;
  const goOnUntil = (at: number) => {
    if (pausedAt !== null || STAGES[stage] !== 'work' || at - since < ROUND_MS) return;
    since += ROUND_MS;
    stage++;
  };
  for (const { action, at } of acts) {
    goOnUntil(at);
    const ended = ENDS[action];
    if (ended) end = { status: ended[0], reason: ended[1], at };
    if (end) break;
    if (action === 'pause') pausedAt ??= at;
    if (action === 'resume' && pausedAt !== null) [since, pausedAt] = [since + at - pausedAt, null];
    if (action !== STAGES[stage]) continue;
    if (action === 'extend_budget') budget *= 2;
    [stage, since] = [stage + 1, at];
    if (stage === STAGES.length) end = { status: 'completed', reason: 'criteria_met', at };
  }
  if (!end) goOnUntil(now);
  const rounds = STAGES.slice(0, stage).filter(one => one === 'work').length;
  const updatedAt = end?.at ?? Math.max(since, acts.at(-1)?.at ?? start);
  return {
    stage,
    since,
    isPaused: pausedAt !== null,
    end,
    budget,
    rounds,
    updatedAt,
    revision: 1 + acts.length + rounds,
  };
}

const WAITS: Partial<Record<string, string>> = { interject: 'user', extend_budget: 'budget', mark_manual_met: 'user' };

export function openGoals({ records, clock, runs }: { records: Records; clock: Clock; runs: Pick<Runs, 'of'> }) {
  const acts = records.listed<Act>('goal-acts');
  const actsOf = (taskId: string) => acts.all().filter(one => one.taskId === taskId);

  function goal(run: Run) {
    const { runId, conversationId, createdAt, clientMessageId: messageRef } = run.run;
    const taskId = idOf(runId, 'ctask', '');
    const done = actsOf(taskId);
    const at = stateOf(Date.parse(createdAt), done, clock.now());
    const language = turnOf(run, () => '').chinese ? 'zh' : 'en';
    const waits = at.end || at.isPaused ? undefined : WAITS[STAGES[at.stage]!];
    const status =
      at.end?.status ??
      (at.isPaused ? 'paused' : at.stage === 0 ? 'awaiting_criteria_confirmation' : waits ? 'waiting' : 'running');
    const isMet = ({ check, afterRounds }: (typeof CRITERIA)[number]) =>
      check === 'manual' ? at.end?.reason === 'criteria_met' : at.rounds >= afterRounds;
    const question =
      STAGES[at.stage] === 'interject'
        ? { en: 'Where do you want to stay?', zh: '你想住在哪里？' }
        : { en: 'Do you like the plan?', zh: '你满意这个计划吗？' };
    const detail = {
      ...(waits === 'user' && { question: question[language] }),
      ...(STAGES[at.stage] === 'interject' && { choices: CHOICES[language] }),
      ...(waits === 'budget' && { quoteMicroUsd: 400_000 }),
    };
    const times = { updatedAt: iso(at.updatedAt), endedAt: at.end && iso(at.end.at) };
    const spentMicroUsd = at.rounds * 210_000;
    const working = at.rounds + (STAGES[at.stage] === 'work' && !at.end ? 1 : 0);
    const title = language === 'zh' ? '计划去海边的旅行' : 'Plan the trip to the coast';
    const task = {
      type: 'continuous_task.v1',
      taskId,
      conversationId,
      goal: { text: title, messageRef },
      status,
      criteria: {
        source: 'model_proposed',
        state: at.stage === 0 ? 'draft' : 'confirmed',
        revision: 1,
        confirmationsShown: 1,
        items: CRITERIA.map(one => ({
          key: one.key,
          text: one[language],
          check: { kind: one.check },
          evidence: null,
          status: isMet(one) ? 'met' : 'open',
        })),
      },
      waiting: status === 'waiting' ? { kind: waits, detail, since: iso(at.since) } : null,
      iteration: { current: working, unchangedStreak: 0 },
      placement: 'core',
      revision: at.revision,
      ...times,
      budget: { limitMicroUsd: at.budget, spentMicroUsd, noticeSent: false },
      endedReason: at.end?.reason ?? null,
    };
    const iterations = Array.from({ length: working }, (_, index) => ({
      iteration: index + 1,
      runId: idOf(runId, 'run', index),
      origin: 'schedule',
      placement: 'core',
      state: index < at.rounds ? 'closed' : 'running',
      progress:
        index < at.rounds
          ? {
              type: 'continuous_task.progress.v1',
              iteration: index + 1,
              runId: idOf(runId, 'run', index),
              source: 'model',
              did: [DID[index]![language]],
              remaining: [],
              next: { kind: 'continue' },
              criteria: [],
              evidence: [],
              changed: true,
            }
          : null,
    }));
    const interjections = done.flatMap(({ eventId, action, text = '', clientMessageId = '', at: saidAt }) =>
      action === 'interject'
        ? {
            interjectionId: eventId.replace('ctevt', 'ctint'),
            clientMessageId,
            text,
            delivery: 'next_iteration',
            runId,
            state: 'consumed',
            createdAt: iso(saidAt),
          }
        : [],
    );
    const item = {
      type: 'conversation.background_task.v1',
      kind: 'continuous_task',
      taskId,
      parentRunId: runId,
      title,
      spawnedByStepKey: 'task.define',
      conversationId,
      continuousStatus: status,
      waitingFor: task.waiting?.kind ?? null,
      status: at.end ? 'completed' : task.waiting ? 'waiting' : 'running',
      location: 'cloud',
      startedAt: createdAt,
      ...times,
      terminalCode: at.end?.reason ?? null,
      currentStep: null,
      revision: at.revision,
      cost: { spentMicroUsd, limitMicroUsd: at.budget, usageUnknownAttempts: 0 },
      progress: {
        iteration: working,
        unchangedStreak: 0,
        criteriaTotal: CRITERIA.length,
        criteriaMet: CRITERIA.filter(isMet).length,
      },
    };
    return { task, iterations, interjections, item };
  }
  const all = (userId: string) =>
    runs
      .of(userId, 50)
      .filter(run => run.script === 'goal')
      .map(goal);

  return {
    in: (conversationId: string, userId: string) =>
      all(userId).flatMap(({ item }) => (item.conversationId === conversationId ? [item] : [])),
    get: (taskId: string, userId: string) => all(userId).find(({ task }) => task.taskId === taskId) ?? null,
    act(taskId: string, action: Action, more: Pick<Act, 'text' | 'clientMessageId'> = {}): string {
      const earlier = actsOf(taskId).find(
        one => more.clientMessageId !== undefined && one.clientMessageId === more.clientMessageId,
      );
      const eventId = earlier?.eventId ?? hex('ctevt');
      if (!earlier) acts.put(eventId, { eventId, taskId, at: clock.now(), action, ...more });
      return eventId;
    },
  };
}

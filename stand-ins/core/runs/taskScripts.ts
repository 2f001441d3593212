/** Runs that work for longer: an agent's task in steps, and a research that reads several pages. */
import type {
  ASSISTANT_RUN_AGENT_REFLECTION_DECISIONS,
  ASSISTANT_RUN_AGENT_REFLECTION_REASON_CODES,
  ASSISTANT_RUN_AGENT_REFLECTION_TRIGGERS,
  AssistantRunAgentTaskStepId,
} from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { ASSISTANT_AGENT_STEP_CHECKS_UNMET } from '../../../core-contracts/run-step-facts/agent-task/agentTaskSteps.ts';
import type { AssistantRunResearchStepId } from '../../../core-contracts/run-step-facts/research.ts';
import { AGENT_STEP_ID_PREFIX } from '../../../core-contracts/run-stream/stepProgress.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import {
  liveFrame,
  opening,
  reply,
  type Script,
  type Step,
  type Steps,
  step,
  type Turn,
  tool,
  WEB_SEARCH,
} from './script.ts';

const LIST = 'trip/packing.md';
const CHECK = { command: 'grep -c "^- " trip/packing.md', cwd: '.', expectExit: 0 };

/** What reports the steps of one task. */
export function taskOf(turn: Turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const titles = [
    say('Read the notes of the last trip', '阅读上次旅行的笔记'),
    say('Write the packing list', '写出行李清单'),
    say('Look for what is missing', '检查有没有遗漏'),
  ];
  let order = 0;
  const fact = (stepId: AssistantRunAgentTaskStepId, status: string, facts: JsonRecord = {}): Step =>
    step(stepId, 'agent', status, {
      modelProfileId: 'general',
      provider: 'vesk_core',
      order: ++order,
      eventSeq: 0,
      taskId: turn.id('agent_run'),
      timeline: { occurredAt: turn.now(), sourceSeq: { space: 'agent_task', seq: order } },
      ...facts,
    });
  const plan = (completedSteps: number) => ({
    plannedSteps: titles.length,
    completedSteps,
    remainingSteps: titles.length - completedSteps,
    currentStep: Math.min(completedSteps + 1, titles.length),
    totalSteps: titles.length,
  });

  /** One attempt of a step, from its start to the fact that ends it. */
  function* attempt(ordinal: number, number: number, work: Steps | null, end: { failed?: JsonRecord } = {}): Steps {
    const stepKey = `execute.${ordinal}`;
    const ref = { stepKey, kind: 'execute', ordinal, attempt: number, title: titles[ordinal - 1] };
    yield fact('agent.step.started', 'started', { step: ref, plan: plan(ordinal - 1) });
    yield liveFrame('stepProgress', {
      stepId: AGENT_STEP_ID_PREFIX + stepKey,
      stepKey,
      attempt: number,
      phase: 'thinking',
      label: ref.title,
      elapsedMs: 400,
      outputBytes: 0,
      progressSeq: ordinal * 10 + number,
      updatedAt: turn.now(),
    });
    yield { pauseMs: 800 };
    if (work) yield* work;
    const cost = { durationMs: 1_200, costMicroUsd: 900 };
    if (end.failed) {
      yield fact('agent.step.failed', 'failed', { step: ref, plan: plan(ordinal - 1), ...cost, ...end.failed });
      return;
    }
    yield fact('agent.step.completed', 'completed', {
      step: ref,
      plan: plan(ordinal),
      ...cost,
      toolStats: {
        toolTransport: 'native',
        modelRounds: 2,
        nativeRounds: 2,
        textRounds: 0,
        toolCalls: 1,
        argumentErrors: 0,
      },
      ...(ordinal === 1 && { planSteps: titles.map((title, at) => ({ stepKey: `execute.${at + 1}`, title })) }),
    });
  }
  return { fact, attempt, say };
}

export const task: Script = function* (turn) {
  const { fact, attempt, say } = taskOf(turn);
  const file = (path: string, title: string, op: 'read' | 'write', bytes: number) =>
    tool(turn, op === 'read' ? 'tool.project.read_file' : 'tool.project.write_file', {
      title,
      started: { target: { kind: 'project_file', label: path } },
      result: { publicDetail: path, file: { op, bytes } },
    });
  yield* opening(turn);
  yield fact('agent.task.started', 'started', {
    planId: 'plan-1',
    stepCount: 3,
    budget: { limitCredits: 200, spentCredits: 0 },
    deadlineAt: new Date(Date.parse(turn.now()) + 3_600_000).toISOString(),
    maxDurationSeconds: 3_600,
  });
  yield* attempt(1, 1, file('trip/notes.md', say('Read a file', '读取文件'), 'read', 1_840));
  yield* attempt(2, 1, file(LIST, say('Wrote a file', '写入文件'), 'write', 310), {
    failed: {
      failureCode: ASSISTANT_AGENT_STEP_CHECKS_UNMET,
      localizedDetail: { en: 'The list has no entries that can be counted.', zh: '清单里没有可以计数的条目。' },
    },
  });
  const why: {
    trigger: (typeof ASSISTANT_RUN_AGENT_REFLECTION_TRIGGERS)[number];
    decision: (typeof ASSISTANT_RUN_AGENT_REFLECTION_DECISIONS)[number];
    reasonCode: (typeof ASSISTANT_RUN_AGENT_REFLECTION_REASON_CODES)[number];
  } = { trigger: 'checks_unmet', decision: 'retry', reasonCode: 'wrong_approach' };
  yield fact('agent.task.reflected', 'completed', {
    stepKey: 'execute.2',
    attempt: 1,
    ...why,
    localizedTitle: { en: 'Writes the list again, one thing a line', zh: '重写清单，每行一件物品' },
    reflections: { usedForStep: 1, maxPerStep: 3, usedForRun: 1, maxPerRun: 8 },
    observations: [{ tool: 'project.read_file', bytes: 310, resultCode: 'ok' }],
  });
  yield* attempt(2, 2, file(LIST, say('Changed a file', '修改文件'), 'write', 420));
  yield* attempt(3, 1, file(LIST, say('Read the list again', '再次阅读清单'), 'read', 420));
  yield fact('agent.task.verification', 'completed', {
    checks: [{ stepKey: 'execute.2', ...CHECK, met: true, ran: true, exitCode: 0, timedOut: false, durationMs: 40 }],
  });
  yield fact('agent.task.finished', 'completed', {
    state: 'succeeded',
    budget: { limitCredits: 200, spentCredits: 6 },
    summary: say('The packing list has 14 entries.', '行李清单共有 14 项。'),
    ...(turn.inFolder && {
      nextActions: [
        { kind: 'run_in_terminal', command: 'cat packing.md', cwd: 'trip', basis: 'run_changed_sources' },
        { kind: 'start_preview', mode: 'static', command: 'packing.html', cwd: 'trip' },
      ],
    }),
    completionFacts: { execution: 'completed', delivery: 'delivered', verification: 'passed' },
    delivery: {
      execution: 'completed',
      deliverables: [{ kind: 'project_file', ref: LIST, label: say('Packing list', '行李清单') }],
      verification: [{ check: CHECK.command, scope: LIST, state: 'passed', receiptRef: null }],
      unresolved: [],
    },
  });
  yield* reply(
    say(
      'The packing list is in `trip/packing.md`: **14 things**, sorted by bag.',
      '行李清单已经写进 `trip/packing.md`：一共 **14 件**，按行李袋分好了。',
    ),
  );
};

export const research: Script = function* (turn) {
  const pages = [
    { url: 'https://example.com/tides', title: turn.chinese ? '潮汐是怎样形成的' : 'How tides come about' },
    { url: 'https://example.org/moon', title: turn.chinese ? '月球与海洋' : 'The moon and the sea' },
    { url: 'https://example.net/closed', title: '' },
  ];
  const fact = (stepId: AssistantRunResearchStepId, status: string, facts: JsonRecord = {}) =>
    step(stepId, 'research', status, { attemptGeneration: 1, ...facts });
  yield* opening(turn, WEB_SEARCH);
  yield fact('research.plan', 'started');
  yield { pauseMs: 600 };
  yield fact('research.plan', 'completed', { maxPages: 4, candidates: pages, selectedCount: pages.length });
  for (const [order, { url, title }] of pages.entries()) {
    const of = { order, browserTaskId: turn.id('browser_task', order) };
    yield fact('research.read', 'started', { ...of, source: { url, title } });
    yield { pauseMs: 700 };
    const source = { url, title, fetchedAt: turn.now(), engine: 'browser' };
    yield title
      ? fact('research.read', 'completed', {
          ...of,
          costMicroUsd: 450,
          source: { ...source, httpStatus: 200, textChars: 5_200 },
        })
      : fact('research.read', 'failed', {
          ...of,
          failureCode: 'page_forbidden',
          source: { ...source, httpStatus: 403 },
        });
  }
  yield fact('research.synthesize', 'started');
  const quotes = turn.chinese
    ? ['月球的引力把海水拉向它。', '太阳的作用大约是月球的一半。']
    : ['The pull of the moon draws the sea towards it.', 'The sun does about half as much as the moon.'];
  yield fact('research.synthesize', 'completed', {
    sourceCount: 2,
    citations: quotes.map((quote, at) => ({
      ...pages[at],
      citationId: `c${at + 1}`,
      quote,
      fetchedAt: turn.now(),
      browserTaskId: turn.id('browser_task', at),
    })),
  });
  const [tides, moon] = pages.map(page => page.url);
  yield* reply(
    turn.chinese
      ? `潮汐主要来自**月球的引力**[1](${tides})；太阳的作用大约是它的一半[2](${moon})。`
      : `Tides come from the **pull of the moon** above all [1](${tides}); the sun does about half as much [2](${moon}).`,
  );
};

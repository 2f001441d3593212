/** What the rows about a run told and the Runner's answer about it leaves out. */
import type { AssistantAgentNextAction } from '../../../core-adapter/run-step-facts/agent-task/agentNextActions.ts';
import {
  readRunNextActions,
  readRunVerification,
} from '../../../core-adapter/run-step-facts/agent-task/finishedRun.ts';
import {
  type AgentCoreRejection,
  sanitizeAgentCoreRejectionEvent,
} from '../../../core-contracts/runner/runs/agentRunFacts.ts';
import {
  type AgentRunClarification,
  sanitizeAgentRunClarification,
} from '../../../core-contracts/runner/runs/clarification.ts';
import { isOpenRun, type LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import {
  type AgentReflection,
  type ReflectionBudget,
  sanitizeAgentStepReflectedEvent,
} from '../../../core-contracts/runner/runs/reflections.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import type { LocalAgentRunView } from '../../../window-contract/requests/runner/runnerRuns.ts';

type RunVerification = ReturnType<typeof readRunVerification>;

interface ReflectionFacts {
  reflections: AgentReflection[];
  /** Core's counters. */
  budget: ReflectionBudget | null;
  clarification: AgentRunClarification | null;
  /** Why Core refused the model call of the last failed step. */
  coreRejection: AgentCoreRejection | null;
}
/** What a row adds to the event that the window is sent. */
export type ReflectionNews = Partial<Pick<ReflectionFacts, 'clarification' | 'coreRejection'>> & {
  reflection?: AgentReflection;
};

const MAX_RUNS = 32;
const MAX_REFLECTIONS = 16;

export type RunFacts = ReturnType<typeof createRunFacts>;

export function createRunFacts() {
  const reflected = new BoundedMap<string, ReflectionFacts>(MAX_RUNS, { repeated: 'keeps-place' });
  const finished = new BoundedMap<string, { nextActions: AssistantAgentNextAction[]; verification: RunVerification }>(
    MAX_RUNS,
  );

  function factsOf(runId: string): ReflectionFacts {
    const known = reflected.get(runId);
    if (known) return known;
    const facts: ReflectionFacts = { reflections: [], budget: null, clarification: null, coreRejection: null };
    reflected.set(runId, facts);
    return facts;
  }

  /** `core` is null in a row that keeps everything on this computer. */
  function noteReflectionFacts(
    runId: string,
    kind: string,
    core: JsonRecord | null,
    local: JsonRecord,
  ): ReflectionNews {
    switch (kind) {
      case 'agent.step.reflected': {
        const told = sanitizeAgentStepReflectedEvent(core, local);
        if (!told) return {};
        const facts = factsOf(runId);
        const { stepKey, attempt } = told.reflection;
        const others = facts.reflections.filter(one => one.stepKey !== stepKey || one.attempt !== attempt);
        facts.reflections = [...others, told.reflection].slice(-MAX_REFLECTIONS);
        facts.budget = told.budget ?? facts.budget;
        return { reflection: told.reflection };
      }
      case 'agent.run.paused': {
        const [sent, kept] = [core && own(core, 'clarification'), own(local, 'clarification')];
        const isQuestion = core ? own(core, 'reason') === 'clarification_required' : object(kept) !== undefined;
        const step = (core && own(core, 'stepKey')) ?? own(local, 'stepKey');
        const clarification = isQuestion ? sanitizeAgentRunClarification(sent ?? kept, step) : null;
        if (clarification || reflected.has(runId)) factsOf(runId).clarification = clarification;
        return clarification ? { clarification } : {};
      }
      case 'agent.step.failed': {
        const coreRejection = sanitizeAgentCoreRejectionEvent(core, local);
        if (coreRejection || reflected.has(runId)) factsOf(runId).coreRejection = coreRejection;
        return coreRejection ? { coreRejection } : {};
      }
      case 'agent.run.started':
      case 'agent.step.started':
      case 'agent.run.finished':
        if (reflected.has(runId)) Object.assign(factsOf(runId), { clarification: null, coreRejection: null });
        return {};
      default:
        return {};
    }
  }

  function noteFinish(runId: string, told: JsonRecord): void {
    finished.set(runId, { nextActions: readRunNextActions(told), verification: readRunVerification(told) });
  }

  function withReflectionFacts(view: LocalAgentRun): LocalAgentRunView {
    const facts = reflected.get(view.runId);
    if (!facts) return view;
    const waitsFor = (reason: string) => view.state === 'paused' && view.pauseReason === reason;
    return {
      ...view,
      reflections: view.reflections.length > 0 ? view.reflections : facts.reflections,
      reflectionBudget: facts.budget ?? view.reflectionBudget,
      clarification: waitsFor('clarification_required') ? (view.clarification ?? facts.clarification) : null,
      coreRejection: waitsFor('model_unreachable') ? facts.coreRejection : null,
    };
  }

  function withRunFinishFacts(view: LocalAgentRunView, answer: JsonRecord): LocalAgentRunView {
    if (isOpenRun(view)) return view;
    const kept = finished.get(view.runId);
    const told = readRunNextActions(answer);
    const nextActions = told.length > 0 ? told : (kept?.nextActions ?? []);
    const own = readRunVerification({ terminalCode: view.terminalCode, ...answer });
    const verification = completed(own, kept?.verification ?? null);
    return { ...view, ...(nextActions.length > 0 && { nextActions }), ...(verification && { verification }) };
  }

  return { noteReflectionFacts, noteFinish, withReflectionFacts, withRunFinishFacts };
}

/** The answer's word on the outcome holds; the row may say more about it. */
function completed(told: RunVerification, kept: RunVerification): RunVerification {
  if (!told || !kept) return told ?? kept;
  return {
    ...told,
    gaps: told.gaps.length > 0 ? told.gaps : kept.gaps,
    title: told.title ?? kept.title,
    detail: told.detail ?? kept.detail,
  };
}

/** The runs that this Runner worked on, newest first. */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { type BoundFolder, foldersOf } from '../folders/folders.ts';
import { Refusal, type Runner } from '../runner.ts';

export interface AgentRun {
  run_id: string;
  root_id: string;
  goal: string;
  conversation_id?: string;
  state: 'active' | 'paused' | 'completed' | 'failed' | 'cancelled';
  pause_reason: string | null;
  terminal_code: string | null;
  created_at: string;
  updated_at: string;
  processView: JsonRecord | null;
  /** What it asks the person while it is paused. */
  clarification?: JsonRecord;
  /** What it did in the application. */
  toolCalls?: JsonRecord[];
}

type Runs = ReturnType<typeof openRuns>;
const opened = new WeakMap<Runner, Runs>();
export function runsOf(runner: Runner): Runs {
  const runs = opened.get(runner) ?? openRuns(runner);
  opened.set(runner, runs);
  return runs;
}

function openRuns(runner: Runner) {
  const kept = runner.kept<AgentRun[]>('agentRuns', []);
  const find = (runId: unknown): AgentRun => {
    const run = kept.get().find(one => one.run_id === runId);
    if (!run) throw new Refusal('agent_run_not_found');
    return run;
  };
  return {
    all: kept.get,
    find,
    put(run: AgentRun) {
      const others = kept.get().filter(one => one.run_id !== run.run_id);
      kept.set([{ ...run, updated_at: new Date().toISOString() }, ...others]);
    },
    folderOf: (runId: unknown): BoundFolder => foldersOf(runner).find(find(runId).root_id),
  };
}

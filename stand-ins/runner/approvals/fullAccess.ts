/** A task may leave the sandbox when its folder lets tasks ask for that, and the person said yes to this one. */
import {
  LOCAL_FULL_ACCESS_PER_TASK_FEATURE,
  type LOCAL_RUN_UNSANDBOXED_GRANT_STATES,
} from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { type BoundFolder, sha256 } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import type { Runner, Subject } from '../runner.ts';
import { approvalsOf } from './approvals.ts';

interface Grant {
  state: (typeof LOCAL_RUN_UNSANDBOXED_GRANT_STATES)[number];
  grantId: string | null;
  approvalId: string | null;
  endReason: string | null;
}
const NONE: Grant = { state: 'none', grantId: null, approvalId: null, endReason: null };

type FullAccess = ReturnType<typeof openFullAccess>;
const opened = new WeakMap<Runner, FullAccess>();
export function fullAccessOf(runner: Runner): FullAccess {
  const access = opened.get(runner) ?? openFullAccess(runner);
  opened.set(runner, access);
  return access;
}

function openFullAccess(runner: Runner) {
  const approvals = approvalsOf(runner);
  const grants = new Map<string, Grant>();
  const of = (runId: unknown) => grants.get(String(runId)) ?? NONE;
  function change(runId: string, rootId: string, grant: Partial<Grant>) {
    grants.set(runId, { ...of(runId), ...grant });
    runner.report({ kind: `run_unsandboxed.${of(runId).state}`, runId, payload: { runId, rootId } });
  }
  return {
    of,
    /** Asks once for each task. */
    async mayLeave({ rootId, generation, revision }: BoundFolder, runId: string): Promise<boolean> {
      if (of(runId).state === 'none') {
        const facts = { runId, bindingGeneration: generation, policyRevision: revision };
        const runGrant = { ...facts, bindingDigest: sha256(JSON.stringify(facts)) };
        const subject = { summary: 'Work outside the sandbox', runGrant };
        const { approvalId, answer } = approvals.put({ kind: 'run_unsandboxed_grant', rootId, runId, subject });
        change(runId, rootId, { state: 'requested', approvalId });
        const isGranted = await answer;
        change(runId, rootId, isGranted ? { state: 'granted', grantId: `run_grant_${hex(16)}` } : { state: 'denied' });
      }
      return of(runId).state === 'granted';
    },
    end(runId: string, rootId: string) {
      if (of(runId).state === 'granted') change(runId, rootId, { state: 'ended', endReason: 'run_finished' });
    },
  };
}

export const fullAccessMethods: Subject = runner => {
  runner.announce(LOCAL_FULL_ACCESS_PER_TASK_FEATURE);
  return { 'fullAccess.status': ({ runId }) => fullAccessOf(runner).of(runId) };
};

/** Pictures that runs take on this computer. The Runner keeps them; here they pass through memory only. */
import {
  LOCAL_RUNNER_EVIDENCE_LIMITS,
  localRunnerEvidencePutRequest,
  readLocalRunnerEvidence,
  readLocalRunnerEvidenceClear,
  readLocalRunnerEvidenceImage,
  readLocalRunnerEvidenceList,
} from '../../../core-adapter/conversation-facts/progress/localRunnerEvidence.ts';
import { isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import { localRunEvidenceList } from '../../../core-contracts/runner/runs/evidenceList.ts';
import type { Log } from '../../../shared/log.ts';
import { own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import {
  type EvidenceImage,
  type EvidenceOverview,
  type EvidenceScope,
  runnerEvidenceRef,
} from '../../../window-contract/requests/runner/runnerRuns.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';

export interface RunEvidenceOptions {
  link: Pick<RunnerLink, 'current'>;
  timings: { healthTimeoutMs: number; coreRequestTimeoutMs: number };
  log: Pick<Log, 'info'>;
}

export type RunEvidence = ReturnType<typeof createRunEvidence>;

const { listItems } = LOCAL_RUNNER_EVIDENCE_LIMITS;

export function createRunEvidence({ link, timings, log }: RunEvidenceOptions) {
  const slow = { timeoutMs: timings.coreRequestTimeoutMs };
  const request = (method: string, params: object, options = slow) =>
    requireConnection(link).rpc.request(method, params, options);

  const listEvidence = (runId?: unknown): Promise<OperationResult<EvidenceOverview>> =>
    call(async () => {
      if (runId && !isOpaqueRunnerId(runId)) throw hostError('evidence_request_invalid');
      const params = { ...(runId ? { runId } : {}), limit: listItems };
      const listed = readLocalRunnerEvidenceList(
        await request('evidence.list', params, { timeoutMs: timings.healthTimeoutMs }),
      );
      if (!listed) throw hostError('evidence_answer_invalid');
      return localRunEvidenceList(listed.items, listed.usage);
    }, 'evidence_list_failed');

  const clearEvidence = (scope: EvidenceScope): Promise<OperationResult<{ cleared: number }>> =>
    call(async () => {
      const answer = readLocalRunnerEvidenceClear(await request('evidence.clear', scope));
      if (!answer) throw hostError('evidence_answer_invalid');
      log.info(`Run evidence cleared (${'all' in scope ? 'all' : 'one run'}): ${answer.cleared} screenshots.`);
      return answer;
    }, 'evidence_clear_failed');

  return {
    listEvidence,
    clearEvidence,

    putEvidence: (input: unknown) =>
      call(async () => {
        const kept = localRunnerEvidencePutRequest(input);
        if (!kept) throw hostError('evidence_request_invalid');
        const answer = object(await request('evidence.put', kept)) ?? {};
        const evidence = readLocalRunnerEvidence(own(answer, 'evidence'));
        if (!evidence) throw hostError('evidence_answer_invalid');
        const [reused, reported] = [own(answer, 'reused') === true, own(answer, 'reported') === true];
        const digest = evidence.sha256?.slice(0, 12) ?? '?';
        log.info(`Run evidence kept: ${evidence.ref} sha256 ${digest}${reported ? ' (reported)' : ''}.`);
        return { evidence, reused, reported };
      }, 'evidence_put_failed'),

    getEvidence: (localRef: unknown, variant?: unknown): Promise<OperationResult<EvidenceImage>> =>
      call(async () => {
        if (runnerEvidenceRef(localRef) === undefined) throw hostError('evidence_request_invalid');
        const params = { localRef, variant: variant === 'thumbnail' ? 'thumbnail' : 'full' };
        const image = readLocalRunnerEvidenceImage(await request('evidence.get', params));
        if (!image || image.evidence.ref !== localRef) throw hostError('evidence_answer_invalid');
        return { dataUrl: image.dataUrl, mimeType: image.mimeType, variant: image.variant };
      }, 'evidence_get_failed'),

    /** Clears the runs, whole, that hold one of these pictures. */
    async clearEvidenceRefs(references: string[]): Promise<OperationResult<{ cleared: number; runs: number }>> {
      const wanted = new Set(references);
      const listed = await listEvidence();
      if (!listed.ok) return listed;
      const runs = listed.value.runs.filter(({ refs }) => refs.some(ref => wanted.has(ref)));
      let cleared = 0;
      for (const { runId } of runs) {
        const answer = await clearEvidence({ runId });
        if (!answer.ok) return answer;
        cleared += answer.value.cleared;
      }
      return { ok: true, value: { cleared, runs: runs.length } };
    },
  };
}

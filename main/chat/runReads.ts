/** Facts of a run that a page reads when it shows them. */

import { kernelRunProvenancePath } from '../../core-adapter/conversation-facts/context/kernelRunProvenance.ts';
import { assistantRunTextSegmentsPagePath } from '../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import { assistantRunKernelReadPlanePath } from '../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import type { UserRequests } from '../shared/core-requests/userRequests.ts';

type BffUserJsonRequest = UserRequests['bffUserJsonRequest'];

const refusal = (error: string): IpcAnswer => ({ success: false, status: 400, error });
const INVALID_RUN = 'runId is invalid.';

export function createRunReads({ bffUserJsonRequest }: { bffUserJsonRequest: BffUserJsonRequest }) {
  /** `unavailable` stands for a refusal without words of its own, or for every one. */
  async function read(path: string | null, unavailable: string, always = false): Promise<IpcAnswer> {
    if (path === null) return refusal(INVALID_RUN);
    try {
      const { ok, status, data } = await bffUserJsonRequest('GET', path);
      if (ok) return { success: true, status, payload: data };
      const message = isRecord(data) && !always ? own(data, 'message') : null;
      return { success: false, status, error: typeof message === 'string' ? message : unavailable };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  return {
    handleRunMediaGenerationRead: (runId: unknown) =>
      read(runRoutes.mediaGeneration.pathOrNull({ runId }), 'Media generation facts unavailable.'),

    /** The first segments of the text, or those past a place. */
    handleRunTextSegmentsRead(
      runId: string | null,
      page: { after: number; limit?: number } | null = null,
    ): Promise<IpcAnswer> {
      const path = page
        ? assistantRunTextSegmentsPagePath(runId, page.after, page.limit)
        : runRoutes.textSegments.pathOrNull({ runId });
      return read(path, 'Text segments unavailable.');
    },

    handleRunKernelToolCallsRead: (runId: unknown) =>
      read(assistantRunKernelReadPlanePath(runId), 'Kernel run records unavailable.'),

    handleRunKernelProvenanceRead: (runId: unknown) =>
      read(kernelRunProvenancePath(runId), 'Kernel provenance unavailable.'),

    handleStatusLineRead: (path: string) => read(path, 'Status line unavailable.', true),
  };
}

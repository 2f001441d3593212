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
  async function read(path: string | null, invalid: string, unavailable: string, always = false): Promise<IpcAnswer> {
    if (path === null) return refusal(invalid);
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
      read(runRoutes.mediaGeneration.pathOrNull({ runId }), INVALID_RUN, 'Media generation facts unavailable.'),

    /** The first segments of the text, or those past a place. */
    async handleRunTextSegmentsRead(runId: unknown, page?: unknown): Promise<IpcAnswer> {
      const first = runRoutes.textSegments.pathOrNull({ runId });
      if (first === null || page === undefined || page === null) {
        return read(first, INVALID_RUN, 'Text segments unavailable.');
      }
      const path = isRecord(page) ? assistantRunTextSegmentsPagePath(runId, page['after'], page['limit']) : null;
      return read(path, 'page is invalid.', 'Text segments unavailable.');
    },

    handleRunKernelToolCallsRead: (runId: unknown) =>
      read(assistantRunKernelReadPlanePath(runId), INVALID_RUN, 'Kernel run records unavailable.'),

    handleRunKernelProvenanceRead: (runId: unknown) =>
      read(kernelRunProvenancePath(runId), INVALID_RUN, 'Kernel provenance unavailable.'),

    /** Of the run that is named, else the greeting. */
    handleStatusLineRead(about: unknown): Promise<IpcAnswer> {
      const { runId, area, lang } = isRecord(about) ? about : {};
      const path =
        runId === undefined
          ? runRoutes.greeting.pathOrNull({ area, lang })
          : runRoutes.statusLine.pathOrNull({ runId });
      return read(path, 'Request is invalid.', 'Status line unavailable.', true);
    },
  };
}

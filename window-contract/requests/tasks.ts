/** What agents did for the person, and the proof of it. */
import type {
  RunEvidenceItem,
  readRunEvidenceClearResponse,
} from '../../core-adapter/conversation-facts/progress/runEvidence.ts';
import { idOrNull, pathOrNull } from './arguments.ts';
import { type Refusal, request } from './request.ts';

export interface RunEvidenceImage {
  success: true;
  status: number;
  dataUrl: string;
  mimeType: string;
  /** Core's digest of the image. */
  sha256: string | null;
}
export interface RunEvidenceList {
  success: true;
  items: RunEvidenceItem[];
}
type Cleared = NonNullable<ReturnType<typeof readRunEvidenceClearResponse>>;
export interface RunEvidenceCleared {
  success: true;
  /** Core's copies, and what became of those on the device. */
  clear: Pick<Cleared, 'deviceState' | 'deviceCleared'> & { cleared: number };
}

export const taskRequests = {
  /** A screenshot that the run kept; the thumbnail costs a fraction of it. */
  'assistantRun:getEvidence': request<
    [runId: string, ref: string, variant?: 'full' | 'thumbnail'],
    RunEvidenceImage | Refusal
  >()(idOrNull, pathOrNull, idOrNull),
  'assistantRun:listEvidence': request<[runId: string], RunEvidenceList | Refusal>()(idOrNull),
  'assistantRun:clearEvidence': request<[runId: string], RunEvidenceCleared | Refusal>()(idOrNull),
};

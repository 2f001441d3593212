/** What Core is told of a step, in a form that an older Core takes too. */
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { encodeBase64 } from '../../../shared/base64.ts';
import type { Log } from '../../../shared/log.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { sha256Hex } from '../../device-node/keys/coreDeviceSignatures.ts';
import { NativeArtifactError } from '../../device-node/keys/nativeArtifactError.ts';
import type { LeaseProof } from '../../device-node/leasedTask.ts';
import { recordOf } from '../companion/answers.ts';
import { type DesktopAppCandidate, DesktopControlError } from '../companion/desktopControlError.ts';
import { DesktopControlAborted } from './step.ts';

const COMPLETE_TIMEOUT_MS = 30_000;
const UPLOAD_TIMEOUT_MS = 60_000;
const EVIDENCE_INVALID = 'desktop_control_evidence_invalid';
const ATTACHMENT_ID = /^[A-Za-z0-9_.:-]{1,160}$/;
const MOST_CANDIDATES = 10;
/** Fields that an older Core refuses. */
export const FRONTMOST_EVIDENCE_KEYS = ['frontmostApp', 'targetApp', 'inputSourceSwitched'] as const;

export type SignedRequest = (
  method: string,
  path: string,
  body?: unknown,
  timeoutMs?: number,
  signal?: AbortSignal,
) => Promise<unknown>;

const without = (evidence: JsonRecord, keys: readonly string[]) =>
  Object.fromEntries(Object.entries(evidence).filter(([key]) => !keys.includes(key)));

export function createReceipts({ request, log }: { request: SignedRequest; log: Pick<Log, 'warn'> }) {
  let coreRefusesInputSource = false;
  let warnedLegacyEvidence = false;

  /** Null when Core took it, else its refusal of the evidence; any other failure is thrown. */
  async function tryComplete(lease: LeaseProof, evidence: JsonRecord): Promise<unknown> {
    try {
      const path = signedDeviceRoutes.controlComplete.path({ taskId: lease.taskId });
      await request('POST', path, { lease, evidence }, COMPLETE_TIMEOUT_MS);
      return null;
    } catch (error) {
      const isEvidence =
        error instanceof NativeArtifactError && error.status === 400 && error.code === EVIDENCE_INVALID;
      if (!isEvidence) throw error;
      return error;
    }
  }

  return {
    async completeWithEvidence(lease: LeaseProof, evidence: JsonRecord): Promise<void> {
      const first = coreRefusesInputSource ? without(evidence, ['inputSourceSwitched']) : evidence;
      const refusal = await tryComplete(lease, first);
      if (refusal === null) return;
      if ('inputSourceSwitched' in first) {
        if ((await tryComplete(lease, without(first, ['inputSourceSwitched']))) === null) {
          coreRefusesInputSource = true;
          return;
        }
      }
      if (!FRONTMOST_EVIDENCE_KEYS.some(key => key in evidence)) throw refusal;
      if (!warnedLegacyEvidence) {
        warnedLegacyEvidence = true;
        log.warn('Core does not accept frontmostApp / targetApp evidence yet; sending the receipt without them.');
      }
      const last = await tryComplete(lease, without(evidence, FRONTMOST_EVIDENCE_KEYS));
      if (last !== null) throw last;
    },

    async failWithCandidates(
      lease: LeaseProof,
      { failureCode, evidenceDigest }: { failureCode: string; evidenceDigest: string },
      candidates: readonly DesktopAppCandidate[],
    ): Promise<void> {
      const path = signedDeviceRoutes.controlFail.path({ taskId: lease.taskId });
      const body = { lease, failureCode, evidenceDigest };
      if (candidates.length > 0) {
        try {
          await request('POST', path, { ...body, appCandidates: candidates.slice(0, MOST_CANDIDATES) });
          return;
        } catch (error) {
          if (!(error instanceof NativeArtifactError) || error.status !== 400) throw error;
          log.warn(
            `Desktop control: ${candidates.length} app candidate(s) could not be reported to Core; failing without them.`,
          );
        }
      }
      await request('POST', path, body);
    },

    async upload(lease: LeaseProof, purpose: string, mimeType: string, bytes: Uint8Array): Promise<string> {
      const path = signedDeviceRoutes.controlAttachments.path({ taskId: lease.taskId });
      const contentDigest = sha256Hex(bytes);
      const body = { lease, purpose, mimeType, contentDigest, contentBase64: encodeBase64(bytes) };
      let answer: unknown;
      try {
        answer = await request('POST', path, body, UPLOAD_TIMEOUT_MS);
      } catch (error) {
        const { status, code } = error instanceof NativeArtifactError ? error : { status: 0, code: '' };
        if (status === 409 && code === 'device_node_lease_stale') throw error;
        if (status === 404 || status === 410) throw new DesktopControlAborted('revoked');
        throw new DesktopControlError('desktop_attachment_upload_failed', 'VeskBrell did not accept the attachment.');
      }
      const id = String(recordOf(recordOf(answer)['attachment'])['attachmentId'] ?? '');
      if (ATTACHMENT_ID.test(id)) return id;
      throw new DesktopControlError('desktop_attachment_upload_failed', 'VeskBrell returned an invalid attachment.');
    },
  };
}

/** Has the Local Runner look into a video that has just gone up: it tells Core what it found, and nobody waits for it. */
import {
  readVideoAttachmentProbeAnswer,
  type VideoAttachmentProbeRequest,
} from '../../../core-adapter/attachments/videoAttachments.ts';
import { VIDEO_ATTACHMENT_PROBE_RUNNER_METHOD } from '../../../core-contracts/attachments/video.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { VideoProbeOutcome } from '../../../window-contract/requests/attachments.ts';
import { SAFE_CODE } from './attachmentUploader.ts';

const TIMEOUT_MS = 600_000;
const OLDER_RUNNER: ReadonlySet<unknown> = new Set([
  ...['runner_method_unsupported', 'rpc_method_not_found', 'host_method_unsupported'],
]);

export interface VideoProbeDeps {
  runnerRequest(method: string, params: unknown, options: { timeoutMs: number }): Promise<unknown>;
  log(line: string): void;
}

/** Without a path it is a file that the page has made. */
export async function probeVideoAttachment(
  video: VideoAttachmentProbeRequest | { path: '' },
  deps: VideoProbeDeps,
): Promise<VideoProbeOutcome> {
  const log = (line: string) => {
    try {
      deps.log(`Video attachment probe ${line}.`);
    } catch {
      // The probe is done all the same.
    }
  };
  if (video.path === '') return { ok: false, code: 'attachment_path_not_user_selected' };
  try {
    const options = { timeoutMs: TIMEOUT_MS };
    const answer = readVideoAttachmentProbeAnswer(
      await deps.runnerRequest(VIDEO_ATTACHMENT_PROBE_RUNNER_METHOD, video, options),
    );
    if (!answer) {
      log('answered off-contract');
      return { ok: false, code: 'video_probe_answer_invalid' };
    }
    const { stored, reason } = answer;
    log(`finished (stored=${stored}${reason === undefined ? '' : `, reason=${reason}`})`);
    return answer;
  } catch (error) {
    const said = isRecord(error) ? error['code'] : null;
    if (OLDER_RUNNER.has(said)) return { ok: false, code: 'runner_method_unsupported' };
    const code = typeof said === 'string' && SAFE_CODE.test(said) ? said : 'video_probe_failed';
    log(`not done (${code})`);
    return { ok: false, code };
  }
}

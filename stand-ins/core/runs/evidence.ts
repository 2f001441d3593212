/** The screenshots that runs keep. */
import { createHash } from 'node:crypto';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { ControlSteps } from '../desktop-control/controlSteps.ts';
import { ok, Reply, refuse } from '../server/handlers.ts';
import type { Run } from './run.ts';

const keptBy = (run: Run) =>
  run.events.flatMap(({ payload }) => {
    const shot = isRecord(payload) ? payload['screenshot'] : null;
    return isRecord(shot) ? [{ ref: String(shot['attachmentId'] ?? shot['localRef']), screenshot: shot }] : [];
  });

export function createRunEvidence({ pictures }: Pick<ControlSteps, 'pictures'>) {
  const clearedAt = new Map<string, string>();
  return {
    list(run: Run): Reply {
      const at = clearedAt.get(run.run.runId);
      const gone = at && { state: 'cleared', clearedAt: at, clearedReason: 'user' };
      const items = keptBy(run).map((kept): JsonRecord => ({ ...kept, state: 'available', ...gone }));
      return ok({ runId: run.run.runId, items });
    },
    image(run: Run, ref: string): Reply {
      if (clearedAt.has(run.run.runId)) return refuse(410, 'evidence_cleared', 'This picture was cleared.');
      const picture = keptBy(run).some(kept => kept.ref === ref) && pictures.get(ref);
      // Nothing here fetches what a computer keeps.
      if (!picture && ref.startsWith('runner_evidence_')) return refuse(409, 'device_offline', 'It is kept elsewhere.');
      if (!picture) return refuse(404, 'evidence_not_found', 'There is no such picture.');
      const bytes = Buffer.from(picture.data, 'base64');
      const digest = createHash('sha256').update(bytes).digest('hex');
      return new Reply(200, bytes, { 'content-type': picture.mimeType, 'x-vesk-evidence-sha256': digest });
    },
    clear(run: Run, now: string): Reply {
      const { runId } = run.run;
      const cleared = clearedAt.has(runId) ? 0 : keptBy(run).length;
      clearedAt.set(runId, now);
      return ok({ runId, core: { cleared }, device: { state: 'nothing_held', cleared: 0 } });
    },
  };
}

/** The screenshots that runs keep. They are drawn when somebody asks for one. */
import { createHash } from 'node:crypto';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { encodePng } from '../../electron/surfaces/image/codec.ts';
import { ok, Reply, refuse } from '../server/handlers.ts';
import type { Run } from './run.ts';
import { SCREENSHOT_SIZE } from './script.ts';

const keptBy = (run: Run) =>
  run.events.flatMap(({ payload }) => {
    const shot = isRecord(payload) ? payload['screenshot'] : null;
    return isRecord(shot) ? [{ ref: String(shot['attachmentId'] ?? shot['localRef']), screenshot: shot }] : [];
  });

/** A desk with a window on it; its colours tell one picture from another. */
function drawn(ref: string, scale: number): Buffer {
  const [width, height] = [SCREENSHOT_SIZE.width / scale, SCREENSHOT_SIZE.height / scale];
  const colour = createHash('sha256').update(ref).digest();
  const data = Buffer.alloc(width * height * 4, 255);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const [across, down] = [x / width, y / height];
      const isWindow = across > 0.15 && across < 0.85 && down > 0.15 && down < 0.85;
      const isBar = isWindow && down < 0.23;
      const isText = isWindow && !isBar && across > 0.2 && across < 0.2 + colour[Math.floor(down * 20)]! / 420;
      for (let channel = 0; channel < 3; channel++) {
        const desk = 90 + (colour[channel]! % 120);
        const paper = isText && Math.floor(down * 40) % 2 === 0 ? 130 : 250;
        data[(y * width + x) * 4 + channel] = isBar ? 225 : isWindow ? paper : desk;
      }
    }
  }
  return encodePng({ width, height, data });
}

export function createRunEvidence() {
  const clearedAt = new Map<string, string>();
  return {
    list(run: Run): Reply {
      const at = clearedAt.get(run.run.runId);
      const gone = at && { state: 'cleared', clearedAt: at, clearedReason: 'user' };
      const items = keptBy(run).map((kept): JsonRecord => ({ ...kept, state: 'available', ...gone }));
      return ok({ runId: run.run.runId, items });
    },
    image(run: Run, ref: string, variant: string | undefined): Reply {
      if (!keptBy(run).some(kept => kept.ref === ref))
        return refuse(404, 'evidence_not_found', 'There is no such picture.');
      if (clearedAt.has(run.run.runId)) return refuse(410, 'evidence_cleared', 'This picture was cleared.');
      const bytes = drawn(ref, variant === 'thumbnail' ? 3 : 1);
      const digest = createHash('sha256').update(bytes).digest('hex');
      return new Reply(200, bytes, { 'content-type': 'image/png', 'x-vesk-evidence-sha256': digest });
    },
    clear(run: Run, now: string): Reply {
      const { runId } = run.run;
      const cleared = clearedAt.has(runId) ? 0 : keptBy(run).length;
      clearedAt.set(runId, now);
      return ok({ runId, core: { cleared }, device: { state: 'nothing_held', cleared: 0 } });
    },
  };
}

/** Keeps the pictures that runs took, in files of its own. */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';

interface Kept {
  runId: string;
  evidence: JsonRecord & { localRef: string; sha256: string; bytes: number };
}

/** The picture of a tool call, which the application keeps a moment after it has shown it. */
export async function keptPictureOf(runner: Runner, toolCallId: string): Promise<JsonRecord | null> {
  for (let tries = 0; tries < 60; tries++) {
    const kept = runner.kept<Kept[]>('evidence', []).get();
    const found = kept.find(({ evidence }) => evidence['toolCallId'] === toolCallId);
    if (found) return found.evidence;
    await new Promise(resolve => setTimeout(resolve, 50));
  }
  return null;
}

export const evidenceMethods: Subject = runner => {
  runner.announce('evidence.node_get.v1');
  const folder = join(runner.dataFolder, 'evidence');
  const pictures = runner.kept<Kept[]>('evidence', []);
  const place = (localRef: string, variant: string) => join(folder, `${localRef}.${variant}`);

  return {
    'evidence.put'({ runId, data, thumbnail, ...facts }) {
      const bytes = Buffer.from(String(data), 'base64');
      const sha256 = createHash('sha256').update(bytes).digest('hex');
      const known = pictures.get().find(one => one.runId === runId && one.evidence.sha256 === sha256);
      if (known) return { evidence: known.evidence, reused: true, reported: false };
      const localRef = `runner_evidence_${hex(16)}`;
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      writeFileSync(place(localRef, 'full'), bytes, { mode: 0o600 });
      const small = thumbnail as { data: string } | undefined;
      if (small) writeFileSync(place(localRef, 'thumbnail'), Buffer.from(small.data, 'base64'), { mode: 0o600 });
      const evidence = {
        capturedAt: new Date().toISOString(),
        ...facts,
        localRef,
        sha256,
        bytes: bytes.length,
        holder: 'device',
        hasThumbnail: small !== undefined,
      };
      pictures.set([{ runId: String(runId), evidence }, ...pictures.get()]);
      return { evidence, reused: false, reported: false };
    },
    'evidence.get'({ localRef, variant }) {
      const found = pictures.get().find(({ evidence }) => evidence.localRef === localRef);
      if (!found) throw new Refusal('evidence_not_found');
      const { evidence } = found;
      const size = variant === 'thumbnail' && evidence['hasThumbnail'] === true ? 'thumbnail' : 'full';
      const data = readFileSync(place(evidence.localRef, size)).toString('base64');
      return { mimeType: evidence['mimeType'], variant: size, data, evidence };
    },
    'evidence.list'({ runId, limit }) {
      const items = pictures.get().filter(one => runId === undefined || one.runId === runId);
      const bytes = pictures.get().reduce((total, { evidence }) => total + evidence.bytes, 0);
      return { items: items.slice(0, Number(limit ?? 500)), usage: { bytes } };
    },
    'evidence.clear'({ all, runId }) {
      const gone = pictures.get().filter(one => all === true || one.runId === runId);
      pictures.set(pictures.get().filter(one => !gone.includes(one)));
      for (const { evidence } of gone) {
        for (const variant of ['full', 'thumbnail']) rmSync(place(evidence.localRef, variant), { force: true });
      }
      return { cleared: gone.length };
    },
  };
};

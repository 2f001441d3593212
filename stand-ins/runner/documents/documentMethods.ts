/** Reads documents that stay on this computer, for the conversation that they were shown to. */
import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { basename, extname } from 'node:path';
import {
  RUNNER_CONVERTER_CHECKS,
  RUNNER_CONVERTER_STATUS_FEATURE,
  RUNNER_CONVERTER_STATUS_METHOD,
} from '../../../core-contracts/runner/converterStatus.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Subject } from '../runner.ts';

const FORMATS: Readonly<Record<string, string>> = {
  '.pdf': 'pdf',
  '.docx': 'docx',
  '.xlsx': 'xlsx',
  '.pptx': 'pptx',
  '.doc': 'doc',
  '.xls': 'xls',
  '.ppt': 'ppt',
  '.txt': 'text',
  '.md': 'markdown',
  '.markdown': 'markdown',
  '.csv': 'csv',
  '.tsv': 'csv',
};
const DAY_MS = 86_400_000;

interface Held {
  path: string;
  conversationId: unknown;
  revision: string;
}

export const documentMethods: Subject = runner => {
  runner.announce(RUNNER_CONVERTER_STATUS_FEATURE);
  const held = new Map<unknown, Held>();
  const sha256 = (text: string | Buffer) => createHash('sha256').update(text).digest('hex');
  const revisionOf = (path: string) => {
    try {
      return sha256(readFileSync(path));
    } catch {
      throw new Refusal('device_local_file_missing');
    }
  };
  return {
    /** It has no converter, and says so. */
    [RUNNER_CONVERTER_STATUS_METHOD]: ({ refresh }) => ({
      available: false,
      installed: false,
      refreshed: refresh === true,
      version: null,
      reason: 'converter_not_installed',
      checks: RUNNER_CONVERTER_CHECKS.map(name => ({ name, state: 'not_run' })),
      allowedVersions: [],
      checkedAt: new Date().toISOString(),
      converterId: 'stand_in',
      platform: process.platform,
      sandboxProvider: 'none',
    }),
    'documents.localHandle.register'({ path, conversationId }) {
      const place = String(path);
      const format = FORMATS[extname(place).toLowerCase()];
      if (!format) throw new Refusal('device_local_format_unsupported');
      const revision = revisionOf(place);
      const handleId = `dlh_${hex(16)}`;
      held.set(handleId, { path: place, conversationId, revision });
      return {
        handleId,
        handleDigest: sha256(handleId),
        conversationId,
        format,
        displayName: basename(place),
        contentRevision: `dlr1:${sha256(`${handleId} ${revision}`)}`,
        byteLength: statSync(place).size,
        expiresAt: new Date(Date.now() + DAY_MS).toISOString(),
      };
    },
    'documents.localHandle.query'({ handleId, conversationId, op, args }) {
      const file = held.get(handleId);
      if (file?.conversationId !== conversationId || !file) throw new Refusal('device_local_handle_unknown');
      if (revisionOf(file.path) !== file.revision) throw new Refusal('device_local_file_changed');
      const words = String((args as { query?: unknown } | undefined)?.query ?? '').toLowerCase();
      const lines = op === 'inspect' ? [] : readFileSync(file.path, 'utf8').split('\n');
      const text = lines.filter(line => line.toLowerCase().includes(words)).join('\n');
      return { text, facts: { byteLength: statSync(file.path).size } };
    },
    'documents.localHandle.revoke'({ handleId }) {
      if (!held.delete(handleId)) throw new Refusal('device_local_handle_unknown');
      return {};
    },
  };
};

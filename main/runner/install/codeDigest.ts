/** Which code the installed Runner would load now. One that runs other code is never taken up again. */
import { execFile } from 'node:child_process';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { LocalRunnerInstall } from './install.ts';
import { buildLocalRunnerEnv, codeDigestArgs } from './runnerEnvironment.ts';

export const CODE_DIGEST_TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 4_096;

export function normalizeCodeDigest(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const digest = value
    .trim()
    .toLowerCase()
    .replace(/^sha256:/, '');
  return /^[0-9a-f]{64}$/.test(digest) ? digest : null;
}

/** The last line counts; a log may stand before it. */
export function parseCodeDigestOutput(stdout: string): string | null {
  const last = stdout
    .split('\n')
    .map(line => line.trim())
    .findLast(line => line !== '');
  if (!last?.startsWith('{')) return normalizeCodeDigest(last);
  const told = parsedJson(last);
  return isRecord(told) ? normalizeCodeDigest(own(told, 'codeDigest')) : null;
}

export type CodeDigestResult =
  | { ok: true; digest: string }
  | {
      ok: false;
      reason: 'digest_env_unavailable' | 'digest_command_timeout' | 'digest_command_failed' | 'digest_output_invalid';
    };

/** Never fails. It may end no process but the one that it starts. */
export async function runRunnerCodeDigest(
  install: LocalRunnerInstall,
  parentEnv: NodeJS.ProcessEnv,
  { timeoutMs = CODE_DIGEST_TIMEOUT_MS }: { timeoutMs?: number } = {},
): Promise<CodeDigestResult> {
  let env: Record<string, string>;
  try {
    env = buildLocalRunnerEnv(install, parentEnv);
  } catch {
    return { ok: false, reason: 'digest_env_unavailable' };
  }
  const options = {
    env,
    timeout: timeoutMs,
    maxBuffer: MAX_OUTPUT_BYTES,
    killSignal: 'SIGKILL',
    windowsHide: true,
  } as const;
  const run = new Promise<CodeDigestResult>(resolve => {
    execFile(install.command, codeDigestArgs(install), options, (error, stdout) => {
      if (error) {
        const wasEnded = error.killed || Boolean(error.signal) || error.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER';
        return resolve({ ok: false, reason: wasEnded ? 'digest_command_timeout' : 'digest_command_failed' });
      }
      const digest = parseCodeDigestOutput(stdout);
      resolve(digest ? { ok: true, digest } : { ok: false, reason: 'digest_output_invalid' });
    });
  });
  // Some failures to start are thrown.
  return run.catch(() => ({ ok: false, reason: 'digest_command_failed' }));
}

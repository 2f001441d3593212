/**
 * Whether a page that a run built works when it is opened from its folder, without any server. What went wrong is
 * counted; where the file lies is never told.
 */
import { resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isLocalRootId, isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import { hostRequestIdOf } from '../../../core-contracts/runner/hostRequest.ts';
import type { Log } from '../../../shared/log.ts';
import { exact, optional, type Read, type Reader, where } from '../../../shared/reading/read.ts';
import { int, is, text } from '../../../shared/reading/values.ts';
import { codeOfFailure } from '../../runner/connection/hostError.ts';

export const LOCAL_RUNNER_FILE_OPEN_CHECK_KIND = 'preview.fileOpenCheck';
export const LOCAL_RUNNER_FILE_OPEN_CHECK_LIMITS = {
  pathChars: 1_024,
  settleMsDefault: 1_500,
  settleMsMax: 10_000,
  loadMs: 10_000,
  count: 100_000,
  titleChars: 200,
} as const;
const limits = LOCAL_RUNNER_FILE_OPEN_CHECK_LIMITS;

export function fileOpenCheckPathAllowed(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > limits.pathChars || /[\0-\x1f\x7f\\]/.test(value)) return false;
  return value.split('/').every(name => name !== '' && name !== '.' && name !== '..');
}

const only =
  (accepts: (value: unknown) => value is string): Reader<string> =>
  value =>
    accepts(value) ? value : undefined;
const request = exact({
  requestId: text(),
  kind: is(LOCAL_RUNNER_FILE_OPEN_CHECK_KIND),
  args: exact({
    runId: only(isOpaqueRunnerId),
    rootId: only(isLocalRootId),
    path: where(text(), fileOpenCheckPathAllowed),
    settleMs: optional(int(0, limits.settleMsMax)),
  }),
});
export type FileOpenCheckArgs = Read<typeof request>['args'];

export function sanitizeFileOpenCheckRequest(
  value: unknown,
): { requestId: string; args: FileOpenCheckArgs & { settleMs: number } } | { invalid: true; requestId: string | null } {
  const requestId = hostRequestIdOf(value);
  const read = request(value);
  if (requestId === null || !read) return { invalid: true, requestId };
  return { requestId, args: { settleMs: limits.settleMsDefault, ...read.args } };
}

export interface FileOpenCounts {
  consoleErrors: number;
  failedRequests: number;
  /** That wanted to leave this computer. */
  blockedRequests: number;
  outsideRootRequests: number;
}
export interface FileOpenObservation extends FileOpenCounts {
  loaded: boolean;
  title: string | null;
}

export type FileOpenCheckResult =
  | { checked: false; reason: 'check_unsupported' | 'target_not_owned' | 'not_found' | 'not_html' | 'check_failed' }
  | ({
      checked: true;
      method: 'headless_file_open_v1';
      scope: 'file_open';
      verdict: 'passed' | 'failed';
      loaded: boolean;
      title?: string;
      checkedAt: string;
    } & FileOpenCounts);

/** Lets a page load what lies in its folder, and counts the rest. */
export class FileOpenCheckCollector {
  readonly counts: FileOpenCounts = { consoleErrors: 0, failedRequests: 0, blockedRequests: 0, outsideRootRequests: 0 };
  readonly #realRoot: string;
  readonly #refused = new Set<string>();

  constructor(realRoot: string) {
    this.#realRoot = realRoot;
  }

  admit(url: string): boolean {
    if (/^(?:data|blob|devtools):/.test(url)) return true;
    if (url.startsWith('file:') && this.#isInRoot(url)) return true;
    this.counts[url.startsWith('file:') ? 'outsideRootRequests' : 'blockedRequests']++;
    this.#refused.add(url);
    return false;
  }

  #isInRoot(url: string): boolean {
    try {
      const path = resolve(fileURLToPath(url));
      return path === this.#realRoot || path.startsWith(this.#realRoot.replace(/[/\\]$/, '') + sep);
    } catch {
      return false;
    }
  }

  noteError(url: string): void {
    if (!this.#refused.has(url)) this.counts.failedRequests++;
  }

  noteConsole(level: unknown): void {
    if (level === 'error' || level === 3) this.counts.consoleErrors++;
  }
}

export function fileOpenCheckResult(
  { loaded, title, ...counted }: FileOpenObservation,
  now: Date,
): FileOpenCheckResult & { checked: true } {
  const capped = (value: number) => Math.min(limits.count, Math.max(0, Math.trunc(value) || 0));
  const counts: FileOpenCounts = {
    consoleErrors: capped(counted.consoleErrors),
    failedRequests: capped(counted.failedRequests),
    blockedRequests: capped(counted.blockedRequests),
    outsideRootRequests: capped(counted.outsideRootRequests),
  };
  const isClean = loaded && Object.values(counts).every(count => count === 0);
  const named =
    typeof title === 'string'
      ? title
          .replace(/[\0-\x1f\x7f]/g, ' ')
          .trim()
          .slice(0, limits.titleChars)
      : '';
  return {
    checked: true,
    method: 'headless_file_open_v1',
    scope: 'file_open',
    verdict: isClean ? 'passed' : 'failed',
    loaded,
    ...counts,
    ...(named && { title: named }),
    checkedAt: now.toISOString(),
  };
}

export interface FileOpenCheckOptions {
  observe(of: { entry: string; realRoot: string; settleMs: number }): Promise<FileOpenObservation>;
  /** Throws with a code for what is not in a folder of the account. */
  resolve(rootId: string, path: string): { realTarget: string; realRoot: string; stats: { isFile(): boolean } };
  log: Pick<Log, 'info' | 'warn'>;
  now?(): Date;
}

export async function answerFileOpenCheck(
  { observe, resolve: find, log, now = () => new Date() }: FileOpenCheckOptions,
  { rootId, path, settleMs }: { rootId: string; path: string; settleMs: number },
): Promise<FileOpenCheckResult> {
  let file: ReturnType<typeof find>;
  try {
    file = find(rootId, path);
  } catch (error) {
    const isForeign = ['binding_not_found', 'file_open_outside_root'].includes(codeOfFailure(error, ''));
    return { checked: false, reason: isForeign ? 'target_not_owned' : 'not_found' };
  }
  if (!file.stats.isFile()) return { checked: false, reason: 'not_found' };
  // A link named like a page may lead to something else.
  if (!/\.html?$/i.test(file.realTarget)) return { checked: false, reason: 'not_html' };
  try {
    const seen = await observe({ entry: file.realTarget, realRoot: file.realRoot, settleMs });
    const result = fileOpenCheckResult(seen, now());
    const { consoleErrors, failedRequests, blockedRequests, outsideRootRequests } = result;
    const counts = `console ${consoleErrors}, failed ${failedRequests}, blocked ${blockedRequests}, outside ${outsideRootRequests}`;
    log.info(`Host file-open check ${result.verdict} (${counts}).`);
    return result;
  } catch (error) {
    log.warn(`Host file-open check failed (${codeOfFailure(error, 'check_failed')}).`);
    return { checked: false, reason: 'check_failed' };
  }
}

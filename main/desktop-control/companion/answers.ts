/** What the companion answers, as the rest of the application reads it. */
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';

export interface FrontmostApp {
  pid: number | null;
  bundleId: string | null;
  name: string | null;
  bundleName: string | null;
  fileName: string | null;
}
export interface InputActivity {
  mouseDownAgoMs: number | null;
  keyDownAgoMs: number | null;
}
export interface InputSource {
  ok: boolean;
  switched: boolean;
  previousId: string | null;
  currentId: string | null;
}
export interface AxActionResult {
  ok: boolean;
  /** Why it was refused. */
  code: string | null;
  role: string | null;
}

const MAX_NAME = 256;
export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
const nameOf = (value: unknown) => (typeof value === 'string' ? cut(value.trim(), MAX_NAME) || null : null);
const idOf = (value: unknown) => (typeof value === 'string' ? cut(value, MAX_NAME) || null : null);
const agoOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.round(value) : null;
const matching = (value: unknown, form: RegExp) => (typeof value === 'string' && form.test(value) ? value : null);

export const AX_ROLE = /^AX[A-Za-z]{1,62}$/;

export function frontmostAppOf(answer: unknown): FrontmostApp {
  const { pid, bundleId, name, bundleName, fileName } = recordOf(answer);
  return {
    // Without a session of the screen the companion gives -1.
    pid: Number.isSafeInteger(pid) && (pid as number) > 0 ? (pid as number) : null,
    bundleId: nameOf(bundleId),
    name: nameOf(name),
    bundleName: nameOf(bundleName),
    fileName: nameOf(fileName),
  };
}

export function inputActivityOf(answer: unknown): InputActivity {
  const { mouseDownAgoMs, keyDownAgoMs } = recordOf(answer);
  return { mouseDownAgoMs: agoOf(mouseDownAgoMs), keyDownAgoMs: agoOf(keyDownAgoMs) };
}

export function inputSourceOf(answer: unknown): InputSource {
  const { ok, switched, previousId, currentId } = recordOf(answer);
  return { ok: ok === true, switched: switched === true, previousId: idOf(previousId), currentId: idOf(currentId) };
}

export function axActionResult(answer: unknown): AxActionResult {
  const { ok, code, role } = recordOf(answer);
  return {
    ok: ok === true,
    code: ok === true ? null : (matching(code, /^[a-z-]{1,40}$/) ?? 'ax-error'),
    role: matching(role, AX_ROLE),
  };
}

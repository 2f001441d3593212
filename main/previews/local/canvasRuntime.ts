/** Core's libraries for canvases, which a draft's page gets inlined: checked to the last byte, since their scripts run there. */
import { createHash } from 'node:crypto';
import { exact, list, type Read, where } from '../../../shared/reading/read.ts';
import { digest, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';

export const DESKTOP_DRAFT_CANVAS_RUNTIME_TYPE = 'assistant_webpage_draft.canvas_runtime.v1';
export const DESKTOP_DRAFT_CANVAS_RUNTIME_LIBRARY_IDS = ['three', 'gsap'] as const;
export const DESKTOP_DRAFT_CANVAS_RUNTIME_GLOBALS = ['THREE', 'gsap', 'ScrollTrigger'] as const;
export const DESKTOP_DRAFT_CANVAS_RUNTIME_MAX_BYTES = 4_000_000;

const shape = exact({
  type: is(DESKTOP_DRAFT_CANVAS_RUNTIME_TYPE),
  libraries: list(
    exact({
      id: oneOf(DESKTOP_DRAFT_CANVAS_RUNTIME_LIBRARY_IDS),
      version: like(/^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/, 200),
    }),
    4,
    1,
  ),
  globals: list(oneOf(DESKTOP_DRAFT_CANVAS_RUNTIME_GLOBALS), 4, 1),
  script: text(DESKTOP_DRAFT_CANVAS_RUNTIME_MAX_BYTES),
  sha256: digest,
  integrity: like(/^sha256-[A-Za-z0-9+/]{43}=$/),
  byteLength: int(1, DESKTOP_DRAFT_CANVAS_RUNTIME_MAX_BYTES),
});

const runtime = where(shape, ({ script, sha256, integrity, byteLength }) => {
  // Inlined, it must stay one element.
  if (/<\/script/i.test(script)) return false;
  const bytes = Buffer.from(script, 'utf8');
  const hash = createHash('sha256').update(bytes).digest();
  return (
    bytes.byteLength === byteLength &&
    hash.toString('hex') === sha256 &&
    `sha256-${hash.toString('base64')}` === integrity
  );
});
const answer = exact({ ok: is(true), runtime });

export type LocalDraftCanvasRuntime = Omit<Read<typeof shape>, 'type'>;

export function parseLocalDraftCanvasRuntime(value: unknown): LocalDraftCanvasRuntime | null {
  const read = runtime(value);
  if (!read) return null;
  const { type: _, ...verified } = read;
  return verified;
}

export const readLocalDraftCanvasRuntimeAnswer = (data: unknown): LocalDraftCanvasRuntime | null =>
  parseLocalDraftCanvasRuntime(answer(data)?.runtime);

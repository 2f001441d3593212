/** How a page that is being written comes from Core: whole at first, and then only what changed at its end. */
import { createHash } from 'node:crypto';
import { exact, list, optional, type Read, where } from '../../../shared/reading/read.ts';
import { digest, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { LOCAL_DRAFT_MAX_CHARS } from './localArtifactMounts.ts';

export const DESKTOP_DRAFT_LOCAL_FRAME_TYPE = 'assistant_webpage_draft.local_frame.v1'; // assumed
export const DESKTOP_DRAFT_LOCAL_POLL_MS = 500;
export const DESKTOP_DRAFT_LOCAL_BACKOFF_MAX_MS = 8_000;
export const DESKTOP_DRAFT_LOCAL_MAX_MS = 15 * 60_000;

const start = int(0);
const frame = where(
  exact({
    type: is(DESKTOP_DRAFT_LOCAL_FRAME_TYPE),
    runId: text(),
    draftId: like(/^webpage_draft_[0-9a-f]{32}$/),
    attemptGeneration: int(1),
    seq: int(1),
    snapshotSeq: int(1, 64),
    renderable: is(true),
    source: oneOf(['live', 'snapshot']),
    prefixHtml: optional(text(undefined, 0)),
    patch: optional(exact({ from: start, text: text(undefined, 0) })),
    length: int(1, LOCAL_DRAFT_MAX_CHARS),
    contentDigest: digest,
    limitations: optional(list(is('external_resources_removed'), 4)),
  }),
  ({ prefixHtml, patch }) => (prefixHtml === undefined) !== (patch === undefined),
);

export type LocalDraftFrame = Omit<Read<typeof frame>, 'type' | 'renderable' | 'limitations'> & {
  limitations: 'external_resources_removed'[];
};

export interface ExpectedDraft {
  runId: string;
  draftId: string;
  attemptGeneration: number;
}

export function parseLocalDraftFrame(value: unknown, expected: ExpectedDraft): LocalDraftFrame | null {
  const read = frame(value);
  const isExpected =
    read?.runId === expected.runId &&
    read.draftId === expected.draftId &&
    read.attemptGeneration === expected.attemptGeneration;
  if (!isExpected) return null;
  const { type: _, renderable: __, limitations = [], ...rest } = read;
  return { ...rest, limitations };
}

/** The document after the frame; null when it isn't the one that Core means. */
export function applyLocalDraftFrame(
  previous: string | null,
  {
    prefixHtml,
    patch,
    length,
    contentDigest,
  }: Pick<LocalDraftFrame, 'prefixHtml' | 'patch' | 'length' | 'contentDigest'>,
): string | null {
  let next = prefixHtml;
  if (patch) {
    if (previous === null || patch.from > previous.length) return null;
    next = previous.slice(0, patch.from) + patch.text;
  }
  if (next === undefined || next.length !== length || length > LOCAL_DRAFT_MAX_CHARS) return null;
  return createHash('sha256').update(next, 'utf8').digest('hex') === contentDigest ? next : null;
}

/** What a failed request for a frame means: no such route, a draft that has ended, or something that passes. */
export function localDraftFrameFailure(error: unknown): 'unsupported' | 'closed' | 'transient' {
  const { status, code: named } = (error ?? {}) as { status?: unknown; code?: unknown };
  const code = typeof named === 'string' ? named : '';
  const isMissing = status === 404 || status === 405;
  if (isMissing || ['core_http_404', 'core_http_405', 'route_not_found'].includes(code)) return 'unsupported';
  // About this computer, and not about the draft.
  if (code.includes('device_not_registered')) return 'transient';
  if (status === 409 || status === 410 || /draft_(?:closed|expired|not_active|gone)/.test(code)) return 'closed';
  return 'transient';
}

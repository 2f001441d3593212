/** The preview of a folder that no run works in: how it is asked for, and what the Local Runner answers. */
import {
  BINDING_ID,
  LOCAL_RUNNER_PREVIEW_PROBE_REASONS,
  LOCAL_RUNNER_PREVIEW_START_FOR_BINDING_METHOD,
  LOOPBACK_PREVIEW_URL,
  PREVIEW_SESSION_ID,
} from '../../../core-contracts/run-step-facts/projectFolder.ts';
import { ifReads, or, orNull, type Read, record, self, to, where } from '../../../shared/reading/read.ts';
import { bool, count, int, like, oneOf, text } from '../../../shared/reading/values.ts';
import { flag, httpStatus, tolerant } from '../../fact-forms/forms.ts';

export { LOCAL_RUNNER_PREVIEW_START_FOR_BINDING_METHOD };

const probeReason = oneOf(LOCAL_RUNNER_PREVIEW_PROBE_REASONS);
/** Measured as sent, and shown without white space at its ends. */
const label = orNull(to(text(120), sent => sent.trim() || undefined));

/** How a preview answered when it was tried. */
export const PROBE = {
  ok: bool,
  status: orNull(httpStatus),
  durationMs: orNull(int(0, 600_000)),
  reason: orNull(self(({ status, reason }) => (httpStatus(status) === undefined ? probeReason(reason) : undefined))),
};
/** A page that is said to be ready has answered so. */
export const agreesWithStatus = ({ ok, status }: { ok: boolean; status: number | null }) =>
  !ok || (status !== null && status < 400);

const readiness = where(record({ ...PROBE, contentType: label, title: label, bytes: orNull(count) }), agreesWithStatus);
export type LocalRunnerPreviewReadiness = Read<typeof readiness>;
export const readLocalRunnerPreviewReadiness = tolerant(readiness);

const ENTRY_MAX = 512;
const preview = where(
  record({
    previewId: like(PREVIEW_SESSION_ID),
    kind: self(() => 'static' as const),
    port: int(1_024, 65_535),
    url: like(LOOPBACK_PREVIEW_URL),
    source: self(() => 'project' as const),
    entry: or(text(ENTRY_MAX), ''),
    reused: flag,
    ready: ifReads(readiness),
  }),
  ({ port, url }) => LOOPBACK_PREVIEW_URL.exec(url)?.[1] === String(port),
);
export type LocalRunnerPreviewForBinding = Read<typeof preview>;
/** The address holds the token that opens the page: it stays in the main process. */
export const readLocalRunnerPreviewForBinding = tolerant(preview);

const bindingIdForm = like(BINDING_ID);
/** A file in the folder, by a path without hidden names. */
const entryForm = where(
  text(ENTRY_MAX),
  path => !path.includes('\\') && path.split('/').every(name => name !== '' && !name.startsWith('.')),
);

/** The request for a preview of the folder, or of one file in it; null when one of them is not sound. */
export function previewStartForBindingRequest(
  bindingId: unknown,
  entry?: unknown,
): { bindingId: string; entry?: string } | null {
  const binding = bindingIdForm(bindingId);
  if (binding === undefined) return null;
  if (entry === undefined || entry === null || entry === '') return { bindingId: binding };
  const path = entryForm(entry);
  return path === undefined ? null : { bindingId: binding, entry: path };
}

/** How Core names what a preview shows. */
import { type JsonRecord, type Read, record } from '../../shared/reading/read.ts';
import { code, digest, id, int, like } from '../../shared/reading/values.ts';

/** Of an artifact and its versions, of a run and its conversation. */
export const previewIdentifier = code(512);
export const previewDraftId = id('webpage_draft');
export const previewProjectId = id('workspace_project');
export const previewRuntimeId = id('workspace_runtime');
export const previewGrantSegment = like(/^[A-Za-z0-9_-]{1,512}$/);

export const draftReferenceShape = record({
  draftId: previewDraftId,
  attemptGeneration: int(1),
  snapshotSeq: int(1, 64),
  contentDigest: digest,
});
export type DraftReference = Read<typeof draftReferenceShape> & JsonRecord;

/** With every member that it carries, such as the version that is being edited. */
export function parseDesktopDraftReference(value: unknown): DraftReference | null {
  const read = draftReferenceShape(value);
  return read && JSON.stringify(value).length <= 4096 ? { ...(value as JsonRecord), ...read } : null;
}

/**
 * Whether the image of an artifact may be shown at once. The pinned record of a version does not know the mode, so it is
 * taken off before that reading and put back after it.
 */
import {
  ASSISTANT_IMAGE_PREVIEW_MODES_V1,
  type AssistantImagePreviewMode,
  RASTER_IMAGE_RUNTIME,
} from '../../core-contracts/attachments/imagePreview.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { oneOf } from '../../shared/reading/values.ts';

export { ASSISTANT_IMAGE_PREVIEW_MODES_V1, type AssistantImagePreviewMode };

type ModeByVersionId = ReadonlyMap<string, AssistantImagePreviewMode>;

const readMode = oneOf(ASSISTANT_IMAGE_PREVIEW_MODES_V1);

const modeOf = (capability: unknown): AssistantImagePreviewMode | null =>
  (isRecord(capability) &&
    own(capability, 'runtime') === RASTER_IMAGE_RUNTIME &&
    readMode(own(capability, 'imagePreviewMode'))) ||
  null;

export const readAssistantImagePreviewMode = (capability: unknown): AssistantImagePreviewMode =>
  modeOf(capability) ?? 'isolated';

/** Where the mode lies in a version. */
function capabilityOf(snapshot: unknown) {
  const preview = isRecord(snapshot) ? own(snapshot, 'preview') : null;
  const capability = isRecord(preview) ? own(preview, 'capability') : null;
  return isRecord(preview) && isRecord(capability) ? { preview, capability } : null;
}

/** A mode that does not read stays in its place, and the pinned record refuses it. */
export function withholdAssistantImagePreviewMode<Snapshot>(snapshot: Snapshot): {
  snapshot: Snapshot;
  mode: AssistantImagePreviewMode | null;
} {
  const found = capabilityOf(snapshot);
  const mode = found && modeOf(found.capability);
  if (!found || !mode) return { snapshot, mode: null };
  const { imagePreviewMode: _, ...capability } = found.capability;
  return { snapshot: { ...snapshot, preview: { ...found.preview, capability } }, mode };
}

export function restoreAssistantImagePreviewMode<Snapshot>(
  snapshot: Snapshot,
  mode: AssistantImagePreviewMode | null | undefined,
): Snapshot {
  const found = mode ? capabilityOf(snapshot) : null;
  if (!found) return snapshot;
  return { ...snapshot, preview: { ...found.preview, capability: { ...found.capability, imagePreviewMode: mode } } };
}

function versionIdOf(snapshot: unknown): string | null {
  const version = isRecord(snapshot) ? own(snapshot, 'version') : null;
  const id = isRecord(version) ? own(version, 'artifactVersionId') : null;
  return typeof id === 'string' ? id : null;
}

export function withholdAssistantImagePreviewModeList<Snapshot>(list: readonly Snapshot[]): {
  list: readonly Snapshot[];
  modeByVersionId: ModeByVersionId;
} {
  const modeByVersionId = new Map<string, AssistantImagePreviewMode>();
  const withheld = list.map(item => {
    const { snapshot, mode } = withholdAssistantImagePreviewMode(item);
    const versionId = mode && versionIdOf(item);
    if (versionId) modeByVersionId.set(versionId, mode);
    return snapshot;
  });
  return { list: withheld.some((item, at) => item !== list[at]) ? withheld : list, modeByVersionId };
}

export const restoreAssistantImagePreviewModeList = <Snapshot>(
  list: readonly Snapshot[],
  modeByVersionId: ModeByVersionId,
): readonly Snapshot[] =>
  modeByVersionId.size === 0
    ? list
    : list.map(item => restoreAssistantImagePreviewMode(item, modeByVersionId.get(versionIdOf(item) ?? '')));

const hasArtifacts = (page: unknown): page is JsonRecord & { artifacts: unknown[] } =>
  isRecord(page) && Array.isArray(page.artifacts);

export function withholdAssistantImagePreviewModePage<Page>(page: Page): {
  page: Page;
  modeByVersionId: ModeByVersionId;
} {
  if (!hasArtifacts(page)) return { page, modeByVersionId: new Map() };
  const { list: artifacts, modeByVersionId } = withholdAssistantImagePreviewModeList(page.artifacts);
  return { page: artifacts === page.artifacts ? page : { ...page, artifacts }, modeByVersionId };
}

export const restoreAssistantImagePreviewModePage = <Page>(page: Page, modeByVersionId: ModeByVersionId): Page =>
  modeByVersionId.size > 0 && hasArtifacts(page)
    ? { ...page, artifacts: restoreAssistantImagePreviewModeList(page.artifacts, modeByVersionId) }
    : page;

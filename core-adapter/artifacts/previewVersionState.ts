/** Which version of an artifact is saved, and which one its preview shows: the two part while a new one comes up. */
import {
  PREVIEW_VERSION_STATES,
  WORK_TARGET_ID,
  type WORK_TARGET_VIEW_MODES,
} from '../../core-contracts/artifacts/workTargets.ts';
import { orNull, type Read, record } from '../../shared/reading/read.ts';
import { like, oneOf } from '../../shared/reading/values.ts';
import type { WorkTargetRefV1 } from './workTargetV1.ts';

const id = like(WORK_TARGET_ID);
const versionState = record({
  savedVersionId: id,
  runningVersionId: orNull(id),
  state: oneOf(PREVIEW_VERSION_STATES),
  /** The last version whose preview came up. */
  lastGoodVersionId: orNull(id),
});
export type PreviewVersionStateV1 = Readonly<Read<typeof versionState>>;
export const readPreviewVersionState = orNull(versionState);

export const initialPreviewVersionState = (savedVersionId: string): PreviewVersionStateV1 => ({
  savedVersionId,
  runningVersionId: null,
  state: 'preparing',
  lastGoodVersionId: null,
});

export interface PreviewVersionEvent {
  /** Any other word counts as a failure. */
  type: 'saved' | 'ready' | 'failed';
  versionId: string;
}

function after(current: PreviewVersionStateV1, { type, versionId }: PreviewVersionEvent): PreviewVersionStateV1 {
  const { savedVersionId, runningVersionId, state } = current;
  const isSaved = versionId === savedVersionId;
  if (type === 'saved') {
    if (isSaved) return current;
    return { ...current, savedVersionId: versionId, state: versionId === runningVersionId ? 'ready' : 'preparing' };
  }
  if (type === 'ready') {
    const next = isSaved ? 'ready' : state;
    return { ...current, runningVersionId: versionId, lastGoodVersionId: versionId, state: next };
  }
  return {
    ...current,
    runningVersionId: versionId === runningVersionId ? null : runningVersionId,
    state: isSaved ? 'failed' : state,
  };
}

/** The very same state when the event changes nothing. */
export function reducePreviewVersionState(
  current: PreviewVersionStateV1,
  event: PreviewVersionEvent,
): PreviewVersionStateV1 {
  if (typeof event.versionId !== 'string' || event.versionId === '') return current;
  const next = after(current, event);
  const keys = Object.keys(next) as (keyof PreviewVersionStateV1)[];
  return keys.every(key => next[key] === current[key]) ? current : next;
}

/** Whether the preview shows another page than the saved one. */
export const previewVersionBehind = (state: PreviewVersionStateV1 | null | undefined): boolean =>
  Boolean(state?.runningVersionId) && state?.runningVersionId !== state?.savedVersionId;

export const previewVersionWorkTarget = ({
  artifactId,
  version: { savedVersionId, runningVersionId },
  projectId,
  viewMode,
}: {
  artifactId: string;
  version: PreviewVersionStateV1;
  projectId?: string | null;
  viewMode: (typeof WORK_TARGET_VIEW_MODES)[number];
}): WorkTargetRefV1 => ({
  kind: 'artifact',
  artifactId,
  savedVersionId,
  runningVersionId,
  ...(projectId && { projectId }),
  viewMode,
});

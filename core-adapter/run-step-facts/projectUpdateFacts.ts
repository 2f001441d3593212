/** How the files of an artifact's version were written into a project's folder on a device. */

import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { projectPath } from '../../core-contracts/projects/projectPath.ts';
import {
  ASSISTANT_RUN_PROJECT_UPDATE_STEP_IDS,
  PROJECT_APPLY_FILES_MEDIA_KINDS,
  PROJECT_UPDATE_COUNT_KEYS,
  PROJECT_UPDATE_LIMITS,
  PROJECT_UPDATE_PLACEMENTS,
} from '../../core-contracts/run-step-facts/projectUpdate.ts';
import {
  either,
  ifReads,
  isRecord,
  list,
  nullable,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  to,
  variants,
} from '../../shared/reading/read.ts';
import { any, bool, canonical, code, count, int, is, like, oneOf } from '../../shared/reading/values.ts';
import { among, bilingual, digestOrLocalRevision, orNone } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';
import { commandId, deviceNodeId } from '../fact-forms/stepIds.ts';

const limits = PROJECT_UPDATE_LIMITS;
const id = like(ID_FORMS.artifactId);
const word = code(160);
const path = projectPath(limits.path);

/** The readable entries of a list that is not too long. */
const entries = <T>(item: Reader<T>, max: number): Reader<T[]> => to(list(any, max), readable(item));

const revision = orNone(digestOrLocalRevision);
const file = record({
  path,
  op: oneOf(['write', 'delete']),
  outcome: word,
  previousRevision: revision,
  revision,
  currentRevision: revision,
  byteLength: nullable(count),
});

const fileCount = int(0, limits.files);
const counts = record(
  Object.fromEntries(PROJECT_UPDATE_COUNT_KEYS.map(key => [key, fileCount])) as Record<
    (typeof PROJECT_UPDATE_COUNT_KEYS)[number],
    typeof fileCount
  >,
);

const words = ifReads(canonical(limits.words));
const localized = ifReads(bilingual(limits.words));
const update = record({
  stepId: oneOf(ASSISTANT_RUN_PROJECT_UPDATE_STEP_IDS),
  phase: is('project_update'),
  projectId: like(ID_FORMS.projectId),
  sourceRef: record({ artifactId: id, artifactVersionId: id, versionNumber: orNull(int(1)) }),
  publicTitle: words,
  publicDetail: words,
  localizedTitle: localized,
  localizedDetail: localized,
  status: ifReads(word),
  safeCode: ifReads(word),
  location: ifReads(word),
  executionSurface: ifReads(word),
  dataPolicyId: ifReads(word),
  order: ifReads(int(0, limits.order)),
  eventSeq: ifReads(count),
  bindingId: ifReads(like(ID_FORMS.bindingId)),
  nodeId: ifReads(deviceNodeId),
  /** The empty text is the project's folder itself. */
  targetDir: ifReads(nullable(either(is(''), path))),
  placement: ifReads(nullable(oneOf(PROJECT_UPDATE_PLACEMENTS))),
  movableToRoot: ifReads(bool),
  undoable: ifReads(bool),
  files: ifReads(entries(file, limits.files)),
  counts: ifReads(counts),
  changeIds: ifReads(list(id, limits.files)),
  commandId: ifReads(nullable(commandId)),
  undoRunId: ifReads(nullable(id)),
  reason: ifReads(nullable(word)),
  artifactKind: ifReads(oneOf(PROJECT_APPLY_FILES_MEDIA_KINDS)),
  nextActions: ifReads(entries(word, limits.nextActions)),
});
export type AssistantRunProjectUpdate = Read<typeof update>;
export const readAssistantRunProjectUpdatePayload = orNull(update);

export const isAssistantRunProjectUpdateStepId = among(ASSISTANT_RUN_PROJECT_UPDATE_STEP_IDS);

export const parseAssistantRunProjectUpdateEvent = observation({
  stepIds: ASSISTANT_RUN_PROJECT_UPDATE_STEP_IDS,
  payload: update,
  result: 'rebuilt',
});

/** What the list says last of writing this version; an update that was tried again stands there again. */
export function latestAssistantRunProjectUpdate(
  events: readonly unknown[] | null | undefined,
  reference: { artifactId: string; artifactVersionId: string },
): AssistantRunProjectUpdate | null {
  for (const event of events?.toReversed() ?? []) {
    const found = isRecord(event) && event.type === PROGRESS_STEP_EVENT && update(event.payload);
    if (!found) continue;
    const { artifactId, artifactVersionId } = found.sourceRef;
    if (artifactId === reference.artifactId && artifactVersionId === reference.artifactVersionId) return found;
  }
  return null;
}

const answer = variants('state', {
  pending: record({ ok: is(true), state: is('pending'), commandId }),
  done: record({ ok: is(true), state: is('done'), update }),
});
const applied = to(answer, ({ ok: _, ...state }) => state);
export type ProjectUpdateApplyResponse = Read<typeof applied>;
/** Core's answer to writing a version again, or to asking how far that is. */
export const parseProjectUpdateApplyResponse = orNull(applied);

/** A screenshot that a run kept, and which runs have lost theirs while this page stands. */
import { or, orNull, type Read, record } from '../../../shared/reading/read.ts';
import { bool, text } from '../../../shared/reading/values.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

const runPicture = record({
  runId: text(512),
  pictureRef: text(512),
  title: text(),
  /** What people typed into secret fields may be seen on it. */
  isUnmasked: or(bool, false),
});

/** As its view keeps it for a restart. */
export type KeptPicture = Read<typeof runPicture>;
export const runPictureOf = orNull(runPicture);

export const runPictureView = (pictureRef: string) => `run:${pictureRef}`.replace(/[^\w.:-]/g, '_').slice(0, 160);

/** How often the screenshots of a run were deleted: what shows one asks again. */
export const clearedRuns = createStore<ReadonlyMap<string, number>>(new Map());

const isOfRunner = (pictureRef: string) => pictureRef.startsWith('runner_evidence_');

/** What this computer keeps itself needs no way through Core. */
export async function pictureOf({ runId, pictureRef }: KeptPicture, variant?: 'thumbnail') {
  if (isOfRunner(pictureRef)) {
    const kept = await ask(operationAnswer(api.localRunner.getEvidence(pictureRef, variant)));
    if (!isRefusal(kept)) return kept;
  }
  return api.assistantRun.getEvidence(runId, pictureRef, variant);
}

/** Then its viewer reads it without this page. */
export const isKeptHere = async ({ pictureRef }: KeptPicture): Promise<boolean> =>
  isOfRunner(pictureRef) &&
  !isRefusal(await ask(operationAnswer(api.localRunner.getEvidence(pictureRef, 'thumbnail'))));

export async function deletePictures({ runId, pictureRef }: KeptPicture) {
  if (isOfRunner(pictureRef)) await ask(operationAnswer(api.localRunner.clearEvidenceRefs([pictureRef])));
  return api.assistantRun.clearEvidence(runId);
}

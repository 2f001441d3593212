/** A screenshot that a run kept, and which runs have lost theirs while this page stands. */
import { orNull, type Read, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { createStore } from '../../state/createStore.ts';

const runPicture = record({ runId: text(512), pictureRef: text(512), title: text() });

/** As its view keeps it for a restart. */
export type KeptPicture = Read<typeof runPicture>;
export const runPictureOf = orNull(runPicture);

export const runPictureView = (pictureRef: string) => `run:${pictureRef}`.replace(/[^\w.:-]/g, '_').slice(0, 160);

/** Its screenshots were deleted: what shows one asks again. */
export const clearedRuns = createStore<ReadonlySet<string>>(new Set());

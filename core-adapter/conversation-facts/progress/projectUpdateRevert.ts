/** Reads how an update of a project's folder on this computer was undone. */
import { projectPath } from '../../../core-contracts/projects/projectPath.ts';
import { PROJECT_UPDATE_REVERTED_EVENT_TYPE } from '../../../core-contracts/run-step-facts/projectFolder.ts';
import { optional, orNull, type Read, record, to } from '../../../shared/reading/read.ts';
import { canonical, is, oneOf, time } from '../../../shared/reading/values.ts';
import { items, tolerant } from '../../fact-forms/forms.ts';
import { commandId } from '../../fact-forms/stepIds.ts';

export { PROJECT_UPDATE_REVERTED_EVENT_TYPE };

const PATH_MAX = 1_024;
const paths = items(projectPath(PATH_MAX));

const undo = to(
  record({
    ok: is(true),
    state: oneOf(['done', 'pending']),
    commandId,
    undoCommandId: commandId,
    reverted: paths,
    conflicts: paths,
  }),
  ({ ok: _, ...answer }) => answer,
);
export type ProjectUpdateUndo = Read<typeof undo>;
/** Core's answer to the user who undoes an update. */
export const readProjectUpdateUndoResponse = tolerant(undo);

const reverted = to(
  record({
    type: optional(is(PROJECT_UPDATE_REVERTED_EVENT_TYPE)),
    commandId,
    undoRunId: canonical(160),
    revertCommandId: orNull(commandId),
    files: items(record({ path: canonical(PATH_MAX), outcome: oneOf(['reverted', 'conflict']) }), { look: 500 }),
    revertedAt: orNull(time),
  }),
  ({ type: _, ...fact }) => fact,
);
export type ProjectUpdateReverted = Read<typeof reverted>;
/** The Local Runner's report of an undone update, file by file. */
export const readProjectUpdateReverted = tolerant(reverted);

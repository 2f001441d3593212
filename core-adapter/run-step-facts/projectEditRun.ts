/** A project edit as the window shows it, folded from its stages. */
import {
  ASSISTANT_PROJECT_EDIT_REJECTED_CODES,
  type AssistantRunProjectEditStepId,
} from '../../core-contracts/run-step-facts/projectEdit.ts';
import { among } from '../fact-forms/forms.ts';
import { stepRows } from '../fact-forms/stepRows.ts';
import {
  type AssistantProjectEditDeviceProgress,
  type AssistantProjectEditFile,
  type AssistantProjectEditStage,
  readAssistantProjectEditStage,
} from './projectEditFacts.ts';

export interface AssistantProjectEditPreview
  extends Pick<
    AssistantProjectEditStage,
    'checkpointId' | 'runtimeBindingId' | 'runtimeLifecycle' | 'failureDetail' | 'failureCode' | 'runtimeFailureCode'
  > {
  state: 'starting' | 'ready' | 'failed';
}

export interface AssistantProjectEditLineTotals {
  added: number;
  removed: number;
}

export interface AssistantRunProjectEditSummary {
  /** The latest fact of each stage. */
  stages: Partial<Record<AssistantRunProjectEditStepId, AssistantProjectEditStage>>;
  /** The files as they were last listed; null when no stage listed any. */
  files: AssistantProjectEditFile[] | null;
  lineTotals: AssistantProjectEditLineTotals | null;
  preview: AssistantProjectEditPreview | null;
  deviceProgress: AssistantProjectEditDeviceProgress | null;
  rejected: boolean;
}

const refuses = among(ASSISTANT_PROJECT_EDIT_REJECTED_CODES);

/** Whether a stage says that the user refused the change. */
const isRejection = ({ stepId, status, decision, resultCode, safeCode }: AssistantProjectEditStage) =>
  decision === 'rejected' ||
  (stepId === 'project.edit.awaiting_confirmation' && status === 'cancelled') ||
  refuses(resultCode) ||
  refuses(safeCode);

function previewOf(stage: AssistantProjectEditStage): AssistantProjectEditPreview {
  const { status, checkpointId, runtimeBindingId, runtimeLifecycle, failureDetail, failureCode, runtimeFailureCode } =
    stage;
  const failed = status === 'failed' || runtimeLifecycle === 'failed';
  const ready = status === 'completed' && runtimeBindingId !== null;
  return {
    state: failed ? 'failed' : ready ? 'ready' : 'starting',
    checkpointId,
    runtimeBindingId,
    runtimeLifecycle,
    failureDetail,
    failureCode,
    runtimeFailureCode,
  };
}

/** Null when no file tells how many of its lines changed. */
export function assistantProjectEditLineTotals(
  files: readonly Pick<AssistantProjectEditFile, 'addedLines' | 'removedLines'>[],
): AssistantProjectEditLineTotals | null {
  const counted = files.filter(({ addedLines, removedLines }) => addedLines !== null || removedLines !== null);
  if (counted.length === 0) return null;
  return {
    added: counted.reduce((sum, { addedLines }) => sum + (addedLines ?? 0), 0),
    removed: counted.reduce((sum, { removedLines }) => sum + (removedLines ?? 0), 0),
  };
}

export function summarizeAssistantRunProjectEdit(
  events: readonly unknown[],
  { runId }: { runId?: string | null | undefined } = {},
): AssistantRunProjectEditSummary | null {
  const rows = stepRows(events, { runId, read: readAssistantProjectEditStage });
  if (rows.length === 0) return null;
  const stages: AssistantRunProjectEditSummary['stages'] = {};
  let files: AssistantProjectEditFile[] | null = null;
  for (const { view } of rows) {
    stages[view.stepId] = view;
    const asked = view.confirmation?.changes ?? [];
    files = view.files ?? (asked.length > 0 ? asked : files);
  }
  const preview = stages['project.edit.preview'];
  return {
    stages,
    files,
    lineTotals: assistantProjectEditLineTotals(files ?? []),
    preview: preview ? previewOf(preview) : null,
    // A later plan without progress clears it: the run went on.
    deviceProgress: stages['project.edit.plan']?.deviceProgress ?? null,
    rejected: Object.values(stages).some(isRejection),
  };
}

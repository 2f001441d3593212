/**
 * The edit of a selected part of a previewed page, as Core streams it. The markup is a model's: it only goes on to the
 * isolated page, which cleans it.
 */

import { PROGRESS_STEP_EVENT, type ProgressStepEvent } from '../../core-contracts/assistant-run/envelope.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { projectPath } from '../../core-contracts/projects/projectPath.ts';
import {
  ASSISTANT_RUN_SURFACE_EDIT_FRAGMENT_STEP_ID,
  ASSISTANT_RUN_SURFACE_EDIT_PROGRESS_STEP_ID,
  ASSISTANT_RUN_SURFACE_EDIT_SCOPE_STEP_ID,
  ASSISTANT_SURFACE_EDIT_DECIDED_BY_V1,
  ASSISTANT_SURFACE_EDIT_FAILURE_CODES_V1,
  ASSISTANT_SURFACE_EDIT_MERGE_REASONS_V1,
  ASSISTANT_SURFACE_EDIT_SCOPE_REASONS_V1,
  ASSISTANT_SURFACE_EDIT_SCOPES_V1,
  ASSISTANT_SURFACE_EDIT_STEP_IDS,
  ASSISTANT_SURFACE_EDIT_V1_LIMITS,
  type AssistantRunSurfaceEditStepId,
} from '../../core-contracts/run-step-facts/surfaceEdit.ts';
import {
  either,
  isRecord,
  or,
  orNull,
  own,
  type Read,
  record,
  self,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { count, cut, int, is, like, oneOf, text } from '../../shared/reading/values.ts';
import { readSurfaceSelectionLabel as selectionLabel } from '../conversation-facts/messages/assistantRunMessageVesk.ts';
import { among, nothing, ofStep, orNone, typeOf } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';

export {
  ASSISTANT_RUN_SURFACE_EDIT_STEP_IDS,
  ASSISTANT_SURFACE_EDIT_V1_LIMITS,
} from '../../core-contracts/run-step-facts/surfaceEdit.ts';

const limits = ASSISTANT_SURFACE_EDIT_V1_LIMITS;

/** The path to an element, as the page names it. */
const selector = orNull(
  where(text(512), path => !/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(path)), // assumed, and so is the form of `documentPath`
);
const id = orNull(like(ID_FORMS.artifactId));
const failureCode = orNull(oneOf(ASSISTANT_SURFACE_EDIT_FAILURE_CODES_V1));
const attemptGeneration = or(int(1), 1);
/** A reason that is new to this build makes the fact unusable; none does not. */
const reasonOf = <const Reason extends string>(reasons: readonly Reason[]) => orNone(oneOf(reasons));

const scope = record({
  editScope: oneOf(ASSISTANT_SURFACE_EDIT_SCOPES_V1),
  selector,
  documentPath: orNull(projectPath(1_024)),
  decidedBy: orNull(oneOf(ASSISTANT_SURFACE_EDIT_DECIDED_BY_V1)),
  reasonCode: reasonOf(ASSISTANT_SURFACE_EDIT_SCOPE_REASONS_V1),
  failureCode,
  /** The decision comes first, and a fallback after it. */
  order: or(oneOf([1, 2]), 1),
  attemptGeneration,
  selectionLabel,
});
export type AssistantRunSurfaceEditScope = Read<typeof scope>;

const progress = record({ seq: int(1), linesGenerated: count, attemptGeneration, selectionLabel });
export type AssistantRunSurfaceEditProgress = Read<typeof progress>;

const regionHit = int(1, limits.regionHits);
const anyFragment = {
  seq: int(1, limits.deltasPerAttempt + 1),
  /** How much markup came before. */
  offset: int(0, limits.fragmentChars),
  htmlDelta: text(limits.deltaChars, 0),
  mergeReason: reasonOf(ASSISTANT_SURFACE_EDIT_MERGE_REASONS_V1),
  selector,
  artifactId: id,
  artifactVersionId: id,
  failureCode,
  attemptGeneration,
  selectionLabel,
};
const ofRegion = {
  total: orNull(regionHit),
  /** How many of the covered elements are closed so far. */
  index: self(({ index, total }) => {
    const closed = regionHit(index) ?? null;
    return closed !== null && closed > (regionHit(total) ?? closed) ? null : closed;
  }),
};
const fragment = variants('status', {
  in_progress: record({ status: is('in_progress'), final: is(false), ...anyFragment, ...ofRegion, htmlSoFar: nothing }),
  completed: record({
    status: is('completed'),
    final: is(true),
    ...anyFragment,
    ...ofRegion,
    htmlSoFar: text(limits.fragmentChars, 0),
  }),
  failed: record({
    status: is('failed'),
    final: is(true),
    ...anyFragment,
    total: nothing,
    index: nothing,
    htmlSoFar: nothing,
  }),
});
export type AssistantRunSurfaceEditFragment = Read<typeof fragment>;

const scopeStep = ofStep(ASSISTANT_RUN_SURFACE_EDIT_SCOPE_STEP_ID, scope);
const progressStep = ofStep(ASSISTANT_RUN_SURFACE_EDIT_PROGRESS_STEP_ID, progress);
const fragmentStep = ofStep(ASSISTANT_RUN_SURFACE_EDIT_FRAGMENT_STEP_ID, fragment);
export const readAssistantRunSurfaceEditScope = orNull(scopeStep);
export const readAssistantRunSurfaceEditProgress = orNull(progressStep);
export const readAssistantRunSurfaceEditFragment = orNull(fragmentStep);

export const parseAssistantRunSurfaceEditEvent = observation({
  stepIds: ASSISTANT_SURFACE_EDIT_STEP_IDS,
  payload: either(scopeStep, fragmentStep, progressStep),
  result: 'same',
  time: text(undefined, 0),
});

const isStepId = among(ASSISTANT_SURFACE_EDIT_STEP_IDS);
/** The step that an event is, in its durable or its projected form; null when it is none of an edit. */
export function assistantRunSurfaceEditStepId(event: unknown): AssistantRunSurfaceEditStepId | null {
  if (!isRecord(event) || typeOf(event) !== PROGRESS_STEP_EVENT || !isRecord(event.payload)) return null;
  const stepId = own(event.payload, 'stepId');
  return isStepId(stepId) ? stepId : null;
}

type Fragment = AssistantRunSurfaceEditFragment;

export interface AssistantRunSurfaceEdit
  extends Pick<Fragment, 'selector' | 'artifactVersionId' | 'mergeReason' | 'index' | 'total'> {
  scope: AssistantRunSurfaceEditScope | null;
  /** The element's markup so far; null when there is none, or the edit failed. */
  html: string | null;
  /** That of the last fragment that was looked at. */
  seq: number;
  attemptGeneration: number | null;
  final: boolean;
  status: Fragment['status'] | null;
  /** An increment is missing, or there was too much markup. */
  broken: boolean;
  /** The whole page is written anew instead. */
  fallback: boolean;
  linesGenerated: number | null;
}

/** The fragments of the newest attempt in their order, the first of each number. */
function currentFragments(fragments: readonly Fragment[]): Fragment[] {
  const attempt = Math.max(...fragments.map(({ attemptGeneration }) => attemptGeneration));
  const bySeq = new Map<number, Fragment>();
  for (const one of fragments) {
    if (one.attemptGeneration === attempt && !bySeq.has(one.seq)) bySeq.set(one.seq, one);
  }
  return [...bySeq.values()].sort((a, b) => a.seq - b.seq);
}

function joinFragments(start: AssistantRunSurfaceEdit, fragments: readonly Fragment[]): AssistantRunSurfaceEdit {
  const edit = { ...start };
  let html = '';
  let expected = 1;
  for (const one of currentFragments(fragments)) {
    edit.attemptGeneration = one.attemptGeneration;
    edit.seq = one.seq;
    edit.status = one.status;
    edit.selector = one.selector ?? edit.selector;
    if (one.total !== null) Object.assign(edit, { total: one.total, index: one.index });
    if (one.status === 'failed') return { ...edit, final: true, mergeReason: one.mergeReason, fallback: true };
    if (one.status === 'completed') {
      // The whole element makes good whatever was missing before.
      const { artifactVersionId, htmlSoFar } = one;
      return { ...edit, final: true, artifactVersionId, html: htmlSoFar || null, broken: false };
    }
    if (edit.broken) continue;
    if (one.seq !== expected || one.offset !== html.length) {
      edit.broken = true;
      continue;
    }
    html += one.htmlDelta;
    expected++;
    if (html.length > limits.fragmentChars) {
      html = cut(html, limits.fragmentChars);
      edit.broken = true;
    }
  }
  return { ...edit, html: html || null };
}

/** How far the edit is, from the events of its run. */
export function foldAssistantRunSurfaceEdit(events: readonly unknown[] | null | undefined): AssistantRunSurfaceEdit {
  let scope: AssistantRunSurfaceEditScope | null = null;
  let lines: AssistantRunSurfaceEditProgress | null = null;
  const fragments: Fragment[] = [];
  for (const event of events ?? []) {
    if (assistantRunSurfaceEditStepId(event) === null) continue;
    const { payload } = event as ProgressStepEvent;
    const decided = readAssistantRunSurfaceEditScope(payload);
    if (decided && decided.order >= (scope?.order ?? 0)) scope = decided;
    const counted = readAssistantRunSurfaceEditProgress(payload);
    if (counted && (!lines || isLater(counted, lines))) lines = counted;
    const written = readAssistantRunSurfaceEditFragment(payload);
    if (written) fragments.push(written);
  }
  const start: AssistantRunSurfaceEdit = {
    scope,
    html: null,
    seq: -1,
    attemptGeneration: null,
    selector: null,
    final: false,
    status: null,
    artifactVersionId: null,
    mergeReason: null,
    broken: false,
    fallback: scope?.decidedBy === 'fallback' || scope?.order === 2,
    linesGenerated: lines?.linesGenerated ?? null,
    index: null,
    total: null,
  };
  return fragments.length > 0 ? joinFragments(start, fragments) : start;
}

const isLater = (one: AssistantRunSurfaceEditProgress, than: AssistantRunSurfaceEditProgress) =>
  one.attemptGeneration > than.attemptGeneration ||
  (one.attemptGeneration === than.attemptGeneration && one.seq > than.seq);

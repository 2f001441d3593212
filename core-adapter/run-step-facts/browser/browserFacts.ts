/** What a run's agent did in a browser: the fact of each action, and the live frames that move its cursor. */
import {
  InAppBrowserActionFactV1,
  InAppBrowserActionPageV1,
  InAppBrowserPointV1,
  InAppBrowserTabRefV1,
} from '../../../core-contracts/browser/actionRecords.ts';
import {
  IN_APP_BROWSER_CURSOR_KINDS,
  IN_APP_BROWSER_FACT_LABEL_MAX,
  IN_APP_BROWSER_FACT_LIMITS,
  IN_APP_BROWSER_TOOL_NAMES,
} from '../../../core-contracts/run-step-facts/browser/browserAction.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { defaulted, exact, orNull, type Read } from '../../../shared/reading/read.ts';
import { count, int, is, oneOf, text } from '../../../shared/reading/values.ts';
import { among, msTime, shownLine } from '../../fact-forms/forms.ts';

export const ASSISTANT_RUN_BROWSER_CURSOR_FRAME_TYPE = RUN_FRAME_TYPES.browserCursor;

export const isAssistantRunBrowserToolStepId = among(IN_APP_BROWSER_TOOL_NAMES.map(name => `tool.${name}`));

export type InAppBrowserTabRef = InAppBrowserTabRefV1;
export type InAppBrowserPoint = InAppBrowserPointV1;
export type InAppBrowserActionPage = InAppBrowserActionPageV1;
export type AssistantRunBrowserActionFact = InAppBrowserActionFactV1;

const cursorFrame = exact({
  type: is(ASSISTANT_RUN_BROWSER_CURSOR_FRAME_TYPE),
  runId: text(512),
  tabRef: InAppBrowserTabRefV1,
  seq: int(1, IN_APP_BROWSER_FACT_LIMITS.seqMax),
  kind: oneOf(IN_APP_BROWSER_CURSOR_KINDS),
  from: defaulted<InAppBrowserPoint | null>(InAppBrowserPointV1, () => null),
  to: InAppBrowserPointV1,
  label: shownLine(IN_APP_BROWSER_FACT_LABEL_MAX),
  at: msTime,
  afterSeq: count,
});
export type AssistantRunBrowserCursorFrame = Read<typeof cursorFrame>;

export const readInAppBrowserTabRef = orNull(InAppBrowserTabRefV1);
export const readInAppBrowserActionPage = orNull(InAppBrowserActionPageV1);
export const readAssistantRunBrowserActionFact = orNull(InAppBrowserActionFactV1);
export const readAssistantRunBrowserCursorFrame = orNull(cursorFrame);

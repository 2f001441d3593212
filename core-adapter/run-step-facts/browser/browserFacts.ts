/** What a run's agent did in a browser: the fact of each action, and the live frames that move its cursor. */
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import {
  IN_APP_BROWSER_ACTION_KINDS,
  IN_APP_BROWSER_ACTION_OUTCOMES,
  IN_APP_BROWSER_CONFIRMED_BY,
  IN_APP_BROWSER_CURSOR_KINDS,
  IN_APP_BROWSER_FACT_LABEL_MAX,
  IN_APP_BROWSER_FACT_LIMITS,
  IN_APP_BROWSER_FACT_URL,
  IN_APP_BROWSER_OUT_OF_BOUNDS,
  IN_APP_BROWSER_PAGE_CLASSES,
  IN_APP_BROWSER_PAGE_SUGGESTED_ACTIONS,
  IN_APP_BROWSER_PLANES,
  IN_APP_BROWSER_REASON_CODE,
  IN_APP_BROWSER_SENSITIVE_FIELDS,
  IN_APP_BROWSER_TAB_ID,
  IN_APP_BROWSER_TAKEOVER_REASONS,
  IN_APP_BROWSER_TARGET_REF,
  IN_APP_BROWSER_TOOL_NAMES,
} from '../../../core-contracts/run-step-facts/browser/browserAction.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import {
  defaulted,
  exact,
  nullable,
  optional,
  orNull,
  type Read,
  record,
  where,
} from '../../../shared/reading/read.ts';
import { bool, count, int, is, like, number, oneOf, text } from '../../../shared/reading/values.ts';
import { among, httpStatus, msTime, shownLine } from '../../fact-forms/forms.ts';

export const ASSISTANT_RUN_BROWSER_CURSOR_FRAME_TYPE = RUN_FRAME_TYPES.browserCursor;

export const isAssistantRunBrowserToolStepId = among(IN_APP_BROWSER_TOOL_NAMES.map(name => `tool.${name}`));

const tabRef = exact({ tabId: like(IN_APP_BROWSER_TAB_ID), groupId: nullable(like(ID_FORMS.conversationId)) });
export type InAppBrowserTabRef = Read<typeof tabRef>;

const fraction = number(0, 1);
const point = exact({ x: fraction, y: fraction });
export type InAppBrowserPoint = Read<typeof point>;
// An element may reach far beyond the part of the page that is in view.
const rect = exact({ x: number(-1e4, 1e4), y: number(-1e4, 1e4), width: number(0, 1e4), height: number(0, 1e4) });

/** What sort of page an action left behind, never its text. */
export const browserPageShape = {
  class: oneOf(IN_APP_BROWSER_PAGE_CLASSES),
  httpStatus: nullable(httpStatus),
  suggestedAction: nullable(oneOf(IN_APP_BROWSER_PAGE_SUGGESTED_ACTIONS)),
};
const page = exact(browserPageShape);
export type InAppBrowserActionPage = Read<typeof page>;

const seq = int(1, IN_APP_BROWSER_FACT_LIMITS.seqMax);
const label = shownLine(IN_APP_BROWSER_FACT_LABEL_MAX);

const action = where(
  exact({
    plane: oneOf(IN_APP_BROWSER_PLANES),
    tool: oneOf(IN_APP_BROWSER_TOOL_NAMES),
    kind: oneOf(IN_APP_BROWSER_ACTION_KINDS),
    tabRef: nullable(tabRef),
    url: nullable(like(IN_APP_BROWSER_FACT_URL, IN_APP_BROWSER_FACT_LIMITS.factUrlChars)),
    label,
    seq,
    outcome: oneOf(IN_APP_BROWSER_ACTION_OUTCOMES),
    targetRef: optional(like(IN_APP_BROWSER_TARGET_REF)),
    rect: optional(rect),
    point: optional(point),
    category: optional(oneOf(IN_APP_BROWSER_OUT_OF_BOUNDS)),
    confirmed: optional(bool),
    confirmedBy: optional(oneOf(IN_APP_BROWSER_CONFIRMED_BY)),
    sensitiveField: optional(oneOf(IN_APP_BROWSER_SENSITIVE_FIELDS)),
    reasonCode: optional(like(IN_APP_BROWSER_REASON_CODE)),
    page: optional(page),
    userTakeover: optional(record({ reason: oneOf(IN_APP_BROWSER_TAKEOVER_REASONS) })),
  }),
  ({ rect, point, outcome, sensitiveField, userTakeover }) =>
    !(rect && point) &&
    (outcome === 'sensitive_field') === (sensitiveField !== undefined) &&
    (outcome === 'user_takeover' || !userTakeover),
);
export type AssistantRunBrowserActionFact = Read<typeof action>;

const cursorFrame = exact({
  type: is(ASSISTANT_RUN_BROWSER_CURSOR_FRAME_TYPE),
  runId: text(512),
  tabRef,
  seq,
  kind: oneOf(IN_APP_BROWSER_CURSOR_KINDS),
  from: defaulted<InAppBrowserPoint | null>(point, () => null),
  to: point,
  label,
  at: msTime,
  afterSeq: count,
});
export type AssistantRunBrowserCursorFrame = Read<typeof cursorFrame>;

export const readInAppBrowserTabRef = orNull(tabRef);
export const readInAppBrowserActionPage = orNull(page);
export const readAssistantRunBrowserActionFact = orNull(action);
export const readAssistantRunBrowserCursorFrame = orNull(cursorFrame);

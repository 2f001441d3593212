/**
 * The records of one action of the assistant in the in-app browser: between the Runner, this computer and Core.
 * `LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE`, and all but the first three of `IN_APP_BROWSER_V1_LIMITS`, are assumed.
 */
import {
  exact,
  nullable,
  optional,
  type Read,
  type Reader,
  record,
  rules,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { bool, canonical, int, is, like, number, object, oneOf, text } from '../../shared/reading/values.ts';
import { hexId, ID_FORMS } from '../ids.ts';
import {
  IN_APP_BROWSER_ACTION_KINDS,
  IN_APP_BROWSER_ACTION_OUTCOMES,
  IN_APP_BROWSER_CONFIRMED_BY,
  IN_APP_BROWSER_FACT_LABEL_MAX,
  IN_APP_BROWSER_FACT_LIMITS,
  IN_APP_BROWSER_FACT_URL,
  IN_APP_BROWSER_OUT_OF_BOUNDS,
  IN_APP_BROWSER_PAGE_CLASSES,
  IN_APP_BROWSER_PAGE_SUGGESTED_ACTIONS,
  IN_APP_BROWSER_PLANES,
  IN_APP_BROWSER_REASON_CODE,
  IN_APP_BROWSER_REFUSED_REASONS,
  IN_APP_BROWSER_SENSITIVE_FIELDS,
  IN_APP_BROWSER_TAB_ID,
  IN_APP_BROWSER_TAKEOVER_REASONS,
  IN_APP_BROWSER_TARGET_REF,
  IN_APP_BROWSER_TOOL_NAMES,
} from '../run-step-facts/browser/browserAction.ts';
import { runnerId } from '../runner/forms.ts';

export const LOCAL_RUNNER_V1_BROWSER_HOST_REQUEST_KIND = 'browser.action';
/** Announced by hosts that also run a browser of their own for each subtask. This one does not. */
export const LOCAL_RUNNER_V1_BROWSER_HEADLESS_HOST_FEATURE = 'browser.headless.v1';
/** The Runner reads what sort of page an action left. */
export const LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE = 'browser.page_facts.v1';
export const IN_APP_BROWSER_RUNNER_FEATURE = 'in_app_browser';
export const DESKTOP_CONTROL_V1_IN_APP_BROWSER_FEATURE = 'desktop.in_app_browser.v1';
export const BROWSER_CONTROL_RESUME_METHOD_ACCESS = 'host';
export const HOST_BROWSER_ACTION_REFUSED_REASONS_V1 = IN_APP_BROWSER_REFUSED_REASONS;

/** Lengths count UTF-16 code units. */
export const IN_APP_BROWSER_V1_LIMITS = Object.freeze({
  snapshotChars: 60_000,
  factUrlChars: IN_APP_BROWSER_FACT_LIMITS.factUrlChars,
  waitSecondsMax: 30,
  readCharsMax: 60_000,
  labelChars: 80,
  urlBytes: 2_048,
  messageChars: 500,
  typeTextChars: 10_000,
  selectValues: 20,
  selectValueChars: 200,
  keyChars: 40,
  waitTextChars: 200,
  screenshotBytes: 5 * 1024 * 1024,
});
const limits = IN_APP_BROWSER_V1_LIMITS;

const fraction = number(0, 1);
/** Fractions of the viewport's width and height. */
export const InAppBrowserPointV1 = exact({ x: fraction, y: fraction });
export type InAppBrowserPointV1 = Read<typeof InAppBrowserPointV1>;
// An element may reach far beyond the part of the page that is in view.
const edge = number(-1e4, 1e4);
export const InAppBrowserRectV1 = exact({ x: edge, y: edge, width: number(0, 1e4), height: number(0, 1e4) });
export type InAppBrowserRectV1 = Read<typeof InAppBrowserRectV1>;

const conversationId = like(ID_FORMS.conversationId);
export const InAppBrowserTabRefV1 = exact({
  tabId: like(IN_APP_BROWSER_TAB_ID),
  groupId: nullable(conversationId),
});
export type InAppBrowserTabRefV1 = Read<typeof InAppBrowserTabRefV1>;

export const InAppBrowserFactUrlV1 = like(IN_APP_BROWSER_FACT_URL, limits.factUrlChars);

const labelOf = (max: number): Reader<string> => where(canonical(max), value => !/[\u0000-\u001f\u007f]/.test(value));
export const InAppBrowserLabelV1 = labelOf(limits.labelChars);

/** What sort of page an action left behind, never its text. */
export const browserPageShape = {
  class: oneOf(IN_APP_BROWSER_PAGE_CLASSES),
  httpStatus: nullable(int(100, 599)),
  suggestedAction: nullable(oneOf(IN_APP_BROWSER_PAGE_SUGGESTED_ACTIONS)),
};
export const InAppBrowserActionPageV1 = exact(browserPageShape);
export type InAppBrowserActionPageV1 = Read<typeof InAppBrowserActionPageV1>;
export const InAppBrowserPageFactsV1 = InAppBrowserActionPageV1;
export const InAppBrowserUserTakeoverV1 = record({ reason: oneOf(IN_APP_BROWSER_TAKEOVER_REASONS) });

const category = oneOf(IN_APP_BROWSER_OUT_OF_BOUNDS);
const field = oneOf(IN_APP_BROWSER_SENSITIVE_FIELDS);
const confirmedBy = oneOf(IN_APP_BROWSER_CONFIRMED_BY);
const seq = int(1, IN_APP_BROWSER_FACT_LIMITS.seqMax);
const targetRef = like(IN_APP_BROWSER_TARGET_REF);

export const InAppBrowserActionFactV1 = rules(
  exact({
    plane: oneOf(IN_APP_BROWSER_PLANES),
    tool: oneOf(IN_APP_BROWSER_TOOL_NAMES),
    kind: oneOf(IN_APP_BROWSER_ACTION_KINDS),
    tabRef: nullable(InAppBrowserTabRefV1),
    url: nullable(InAppBrowserFactUrlV1),
    label: labelOf(IN_APP_BROWSER_FACT_LABEL_MAX),
    seq,
    outcome: oneOf(IN_APP_BROWSER_ACTION_OUTCOMES),
    targetRef: optional(targetRef),
    rect: optional(InAppBrowserRectV1),
    point: optional(InAppBrowserPointV1),
    category: optional(category),
    confirmed: optional(bool),
    confirmedBy: optional(confirmedBy),
    sensitiveField: optional(field),
    reasonCode: optional(like(IN_APP_BROWSER_REASON_CODE)),
    page: optional(InAppBrowserActionPageV1),
    userTakeover: optional(InAppBrowserUserTakeoverV1),
  }),
  ({ rect, point, outcome, sensitiveField, userTakeover }, report) => {
    if (rect && point) report('rect or point, not both.', 'point');
    if ((outcome === 'sensitive_field') !== (sensitiveField !== undefined)) {
      report('sensitiveField belongs to a sensitive_field outcome.', 'sensitiveField');
    }
    if (userTakeover && outcome !== 'user_takeover') {
      report('userTakeover belongs to a user_takeover outcome.', 'userTakeover');
    }
  },
);
export type InAppBrowserActionFactV1 = Read<typeof InAppBrowserActionFactV1>;

export const HostBrowserActionRequestV1 = exact({
  requestId: runnerId,
  kind: is(LOCAL_RUNNER_V1_BROWSER_HOST_REQUEST_KIND),
  args: exact({
    runId: runnerId,
    toolCallId: like(hexId('agent_tool_call')),
    groupId: nullable(conversationId),
    seq,
    tool: oneOf(IN_APP_BROWSER_TOOL_NAMES),
    arguments: object,
    label: InAppBrowserLabelV1,
    urlPolicy: is('vesk_strict_public'),
    maskSecureFields: is(true),
    confirmation: optional(exact({ category, by: confirmedBy, approvalId: nullable(runnerId) })),
    headless: optional(exact({ taskId: like(hexId('stask')), browser: oneOf(['isolated', 'account_granted']) })),
  }),
});
export type HostBrowserActionRequestV1 = Read<typeof HostBrowserActionRequestV1>;

const pixels = int(1, 16_384);
const InAppBrowserScreenshotV1 = exact({
  mimeType: oneOf(['image/png', 'image/jpeg', 'image/webp']),
  data: like(/^[A-Za-z0-9+/]+={0,2}$/, Math.ceil(limits.screenshotBytes / 3) * 4),
  width: pixels,
  height: pixels,
  maskApplied: bool,
});

const ofEvery = {
  tabRef: nullable(InAppBrowserTabRefV1),
  message: optional(text(limits.messageChars)),
  page: optional(InAppBrowserPageFactsV1),
};
export const HostBrowserActionResultV1 = variants('outcome', {
  done: exact({
    outcome: is('done'),
    ...ofEvery,
    url: nullable(text(limits.urlBytes, 0)),
    title: nullable(text(200, 0)),
    targetRef: optional(targetRef),
    rect: optional(InAppBrowserRectV1),
    point: optional(InAppBrowserPointV1),
    text: optional(text(limits.snapshotChars, 0)),
    screenshot: optional(InAppBrowserScreenshotV1),
  }),
  confirmation_required: exact({ outcome: is('confirmation_required'), ...ofEvery, category }),
  sensitive_field: exact({ outcome: is('sensitive_field'), ...ofEvery, field }),
  user_takeover: exact({ outcome: is('user_takeover'), ...ofEvery }),
  refused: exact({ outcome: is('refused'), ...ofEvery, reason: oneOf(IN_APP_BROWSER_REFUSED_REASONS) }),
  failed: exact({ outcome: is('failed'), ...ofEvery, reason: like(IN_APP_BROWSER_REASON_CODE) }),
});
export type HostBrowserActionResultV1 = Read<typeof HostBrowserActionResultV1>;
export type HostBrowserScreenshotV1 = NonNullable<
  Extract<HostBrowserActionResultV1, { outcome: 'done' }>['screenshot']
>;

export const BrowserControlResumeParamsV1 = exact({ runId: runnerId, resolution: oneOf(['handback', 'end']) });
export type BrowserControlResumeParamsV1 = Read<typeof BrowserControlResumeParamsV1>;

/** Calls of this application's tools on another computer, through Core's relay. */

import { ID_FORMS } from '../../core-contracts/ids.ts';
import { APP_CONTROL_TOOL_NAMES, APP_OBSERVE_TOOL_NAMES } from '../../core-contracts/run-step-facts/appTools.ts';
import { localRunnerRoutes } from '../../core-contracts/runner/routes.ts';
import {
  defaulted,
  either,
  list,
  nullable,
  optional,
  orNull,
  type Read,
  record,
  to,
} from '../../shared/reading/read.ts';
import { bool, code, count, int, is, like, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { epochMs, orNone, passes, tolerant } from '../fact-forms/forms.ts';
import { deviceNodeId } from '../fact-forms/stepIds.ts';

export const APP_REMOTE_CONTROL_BFF_ROUTES = {
  remoteObserve: localRunnerRoutes.observe.template,
  remoteControl: localRunnerRoutes.control.template,
  remoteControlCall: localRunnerRoutes.controlCall.template,
} as const;
/** The longest that Core holds a question about a pending call. */
const APP_REMOTE_CALL_MAX_WAIT_MS = 25_000; // assumed
const MAX_ITEMS = 200;

export type AppRemoteCallKind = 'observe' | 'control';

const word = code(120);
const instant = either(epochMs, time);

const observation = record({
  source: word,
  observedAt: instant,
  items: list(object, MAX_ITEMS),
  truncated: bool,
  bytes: count,
  redactions: count,
  omitted: defaulted(list(word), () => []),
});

const toolResult = either(
  record({ ok: is(true), data: observation }),
  record({ ok: is(false), code: word, reason: orNull(word), message: text(500) }),
);
export type AppRemoteToolResult = Read<typeof toolResult>;
export const parseAppRemoteToolResult = tolerant(toolResult);

const callResponse = to(
  record({
    ok: is(true),
    callId: like(ID_FORMS.callId),
    tool: text(64),
    kind: oneOf(['observe', 'control']),
    // Core may name states and policies that are newer than this build.
    state: word,
    result: orNone(toolResult),
    resultCode: orNone(word),
    awaitingApproval: defaulted(bool, () => false),
    expiresAt: orNone(instant),
    dataPolicyId: word,
  }),
  ({ ok: _, ...call }) => call,
);
export type AppRemoteCall = Read<typeof callResponse>;
export const parseAppRemoteCallResponse = tolerant(callResponse);

const settings = optional(record({ allowRemoteControl: optional(nullable(bool)) }));
const nodeStatus = to(
  record({ ok: is(true), status: record({ nodeId: deviceNodeId, connected: bool, settings }) }),
  ({ status: { nodeId, connected, settings: set } }) => ({
    nodeId,
    connected,
    allowRemoteControl: set?.allowRemoteControl ?? null,
  }),
);
/** Whether a computer is there, and whether its switch lets it be controlled from elsewhere; null when Core does not say. */
export type AppRemoteNodeStatus = Read<typeof nodeStatus>;
export const parseAppRemoteNodeStatus = tolerant(nodeStatus);

const isDeviceNode = passes(deviceNodeId);
const TOOLS = { observe: new Set<unknown>(APP_OBSERVE_TOOL_NAMES), control: new Set<unknown>(APP_CONTROL_TOOL_NAMES) };

export const appRemoteCallPath = (kind: AppRemoteCallKind, nodeId: unknown, tool: unknown): string | null =>
  isDeviceNode(nodeId) && TOOLS[kind].has(tool) ? localRunnerRoutes[kind].pathOrNull({ nodeId, tool }) : null;

const wait = int(0, APP_REMOTE_CALL_MAX_WAIT_MS);

/** Where a pending call is asked after, with the time that Core may hold the question. */
export function appRemoteControlCallPath(nodeId: unknown, callId: unknown, waitMs?: unknown): string | null {
  if (!isDeviceNode(nodeId) || (waitMs !== undefined && wait(waitMs) === undefined)) return null;
  return localRunnerRoutes.controlCall.pathOrNull({ nodeId, callId, ...(waitMs !== undefined && { waitMs }) });
}

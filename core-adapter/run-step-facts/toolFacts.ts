/**
 * What a run says of one call of a tool: the command it ran, the page or document it read, the preview it looked at.
 * Some of these facts lose a field that does not read, others stand or fall whole.
 */
import { DEVICE_LOCAL_REVISION } from '../../core-contracts/factValues.ts';
import {
  ASSISTANT_RUN_TOOL_CAPABILITY_KINDS,
  ASSISTANT_RUN_TOOL_COMMAND_MODES,
  ASSISTANT_RUN_TOOL_COMMAND_NETWORKS,
  ASSISTANT_RUN_TOOL_DEVICE_DECISIONS,
  ASSISTANT_RUN_TOOL_DOCUMENT_FORMATS,
  ASSISTANT_RUN_TOOL_DOCUMENT_OPERATIONS,
  ASSISTANT_RUN_TOOL_LIMITS,
  ASSISTANT_RUN_TOOL_READ_COVERAGE_UNIT,
  ASSISTANT_RUN_TOOL_READ_RANGE_UNITS,
  ASSISTANT_RUN_TOOL_SCREENSHOT_UNAVAILABLE_REASONS,
  type AssistantRunToolCommandNetwork,
  COMMAND_SIGNAL,
  DOCUMENT_DIGEST_REVISION,
  NETWORK_POLICY_ID,
} from '../../core-contracts/run-step-facts/toolStep.ts';
import {
  either,
  exact,
  ifReads,
  list,
  nullable,
  optional,
  or,
  orNull,
  type Read,
  record,
  self,
  to,
  where,
} from '../../shared/reading/read.ts';
import { bool, canonical, code, count, int, is, like, number, oneOf, text } from '../../shared/reading/values.ts';
import {
  readAssistantRunDocumentCoverage,
  readAssistantRunDocumentSource,
} from '../conversation-facts/context/documentCoverage.ts';
import { agreesWithStatus, PROBE } from '../conversation-facts/progress/bindingPreview.ts';
import {
  readRunTimelineCommandOutput,
  readRunTimelineWebPage,
} from '../conversation-facts/timeline/runTimelineFacts.ts';
import { flag, fullTime, httpStatus } from '../fact-forms/forms.ts';
import {
  browserTaskId,
  commandId,
  deviceAttachmentId,
  deviceNodeId,
  deviceTaskId,
  documentRepresentationId,
  runnerApprovalId,
  unlessNull,
} from '../fact-forms/stepIds.ts';

const limits = ASSISTANT_RUN_TOOL_LIMITS;

/** The network that a policy leaves to a command; null for a policy that this build does not know. */
export function assistantRunToolNetworkOfPolicyId(value: unknown): AssistantRunToolCommandNetwork | null {
  const [, policy] = (typeof value === 'string' && NETWORK_POLICY_ID.exec(value)) || [];
  if (policy === 'deny') return 'off';
  if (policy === 'unrestricted') return 'on';
  if (policy === 'package_registries') return 'package_registries';
  return policy === 'allowlist' || policy?.startsWith('allowlist_') ? 'allowlist' : null;
}

const network = oneOf(ASSISTANT_RUN_TOOL_COMMAND_NETWORKS);
const tail = or(text(limits.tail), '');
const command = record({
  mode: oneOf(ASSISTANT_RUN_TOOL_COMMAND_MODES),
  command: orNull(canonical(limits.command)),
  cwdScope: orNull(canonical(limits.cwdScope)),
  exitCode: orNull(int(0, 255)),
  timedOut: flag,
  stdoutTail: tail,
  stderrTail: tail,
  checkStatus: orNull(code(40)),
  network: ifReads(
    self(fact => network(fact.network) ?? assistantRunToolNetworkOfPolicyId(fact.networkPolicyId) ?? undefined),
  ),
  output: ifReads(self(unlessNull(readRunTimelineCommandOutput))),
  signal: ifReads(like(COMMAND_SIGNAL)),
});
export type AssistantRunToolCommandFact = Read<typeof command>;

const web = record({
  url: canonical(limits.url),
  browserTaskId: orNull(browserTaskId),
  httpStatus: orNull(httpStatus),
  bytes: orNull(count),
  screenshotAttachmentId: orNull(code(160)),
  page: ifReads(self(unlessNull(readRunTimelineWebPage))),
});
export type AssistantRunToolWebFact = Read<typeof web>;

const device = record({
  capability: code(120),
  commandId: orNull(commandId),
  deviceTaskId: orNull(deviceTaskId),
  beforeScreenshotAttachmentId: orNull(deviceAttachmentId),
  afterScreenshotAttachmentId: orNull(deviceAttachmentId),
  decision: orNull(oneOf(ASSISTANT_RUN_TOOL_DEVICE_DECISIONS)),
  autoApproved: flag,
});
export type AssistantRunToolDeviceFact = Read<typeof device>;

const capability = record({
  kind: oneOf(ASSISTANT_RUN_TOOL_CAPABILITY_KINDS),
  skillId: orNull(canonical(200)),
  endpointLabel: orNull(canonical(limits.label)),
  toolName: orNull(canonical(200)),
  resultBytes: orNull(count),
});
export type AssistantRunToolCapabilityFact = Read<typeof capability>;

const approval = record({
  approvalId: runnerApprovalId,
  nodeId: deviceNodeId,
  deviceName: canonical(limits.deviceName),
  // An approval must say that it never expires.
  expiresAt: nullable(fullTime),
});
export type AssistantRunToolApprovalFact = Read<typeof approval>;

const appCounts = where(
  record({ count: orNull(int(0, limits.count)), bytes: orNull(int(0, limits.bytes)) }),
  it => it.count !== null || it.bytes !== null,
);

const unit = oneOf(ASSISTANT_RUN_TOOL_READ_RANGE_UNITS);
const ascending = ({ from, to }: { from: number; to: number }) => from <= to;
const readRange = exact({
  returned: nullable(where(exact({ unit, from: int(1), to: int(1) }), ascending)),
  total: nullable(exact({ unit, count })),
  partial: bool,
  ocrPendingPages: int(0, 1_000_000),
});

const lineNumber = int(1, limits.line);
const lineCount = int(0, limits.line);
const interval = where(exact({ from: lineNumber, to: lineNumber }), ascending);
const intervals = list(
  to(interval, ({ from, to }): [from: number, to: number] => [from, to]),
  limits.intervals,
);
const readCoverage = to(
  exact({
    unit: is(ASSISTANT_RUN_TOOL_READ_COVERAGE_UNIT),
    range: nullable(where(exact({ from: lineNumber, to: lineNumber, total: nullable(lineCount) }), ascending)),
    complete: bool,
    repeated: bool,
    coverage: exact({
      read: intervals,
      unread: nullable(intervals),
      readLines: lineCount,
      totalLines: nullable(lineCount),
    }),
  }),
  ({ unit: _, ...coverage }) => coverage,
);

const marked = int(0, 16);
const layoutProbe = exact({
  viewport: nullable(exact({ width: int(200, 4_000), height: int(200, 4_000), deviceScaleFactor: number(1, 4) })),
  elements: marked,
  found: marked,
  overflowing: marked,
  documentOverflowX: nullable(bool),
});

const localRevision = like(DEVICE_LOCAL_REVISION);
const documentFacts = where(
  exact({
    op: oneOf(ASSISTANT_RUN_TOOL_DOCUMENT_OPERATIONS),
    format: oneOf(ASSISTANT_RUN_TOOL_DOCUMENT_FORMATS),
    sourceRevision: either(localRevision, like(DOCUMENT_DIGEST_REVISION)),
    revisionKind: optional(oneOf(['device_local', 'sha256'])),
    representationId: documentRepresentationId,
    status: nullable(oneOf(['ready', 'partial'])),
    parserId: text(64),
    parserVersion: text(32),
    byteLength: nullable(count),
    completeForRequestedScope: nullable(bool),
    unitsNotRead: count,
    coverage: ifReads(unlessNull(readAssistantRunDocumentCoverage)),
    source: ifReads(unlessNull(readAssistantRunDocumentSource)),
  }),
  // A digest may leave out that it is one; a revision that only the device can compare has to say so.
  ({ sourceRevision, revisionKind = 'sha256' }) =>
    (localRevision(sourceRevision) !== undefined) === (revisionKind === 'device_local'),
);

const previewProbe = where(record(PROBE), agreesWithStatus);
export type AssistantRunToolPreviewProbe = Read<typeof previewProbe>;

const unavailable = oneOf(ASSISTANT_RUN_TOOL_SCREENSHOT_UNAVAILABLE_REASONS);
const screenshotOutcome = record({
  captured: bool,
  reason: orNull(self(({ captured, reason }) => (captured === false ? unavailable(reason) : undefined))),
});

export const commandFacts = orNull(command);
export const webFacts = orNull(web);
export const deviceFacts = orNull(device);
export const capabilityFacts = orNull(capability);
export const approvalFacts = orNull(approval);
export const readAssistantRunToolAppCounts = orNull(appCounts);
/** Which pages or lines of a document a call returned. */
export const readAssistantRunToolReadRange = orNull(readRange);
/** Which lines of a project's file the run has read by now. */
export const readAssistantRunToolReadCoverage = orNull(readCoverage);
/** Whether the elements of a page fit into it. */
export const readAssistantRunToolLayoutProbe = orNull(layoutProbe);
export const readAssistantRunToolDocumentFacts = orNull(documentFacts);
export const readAssistantRunToolPreviewProbe = orNull(previewProbe);
export const readAssistantRunToolScreenshotOutcome = orNull(screenshotOutcome);
/** Why a preview did not start; words that a later Core adds still read. */
export const readAssistantRunToolReasonCode = orNull(code(120));

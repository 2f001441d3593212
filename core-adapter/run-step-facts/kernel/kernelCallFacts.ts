/** What a row of the agent kernel's tool calls says beside the call itself: each fact on the rows it belongs to. */
import {
  ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECK_STATES,
  ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECKS,
  ASSISTANT_RUN_KERNEL_DELIVERABLE_KINDS,
  ASSISTANT_RUN_KERNEL_DELIVERABLE_LIMITS,
  ASSISTANT_RUN_KERNEL_TOOL_CALL_DISPLAY_TITLE_MAX,
  ASSISTANT_RUN_KERNEL_TOOL_ERROR_REASON_CODES,
  ASSISTANT_RUN_KERNEL_TOOL_ERROR_TEMPLATES,
  type ASSISTANT_RUN_KERNEL_TOOL_RESULT_OUTCOMES,
  FILE_CONVERT_ROW_TOOLS,
  KERNEL_BINARY_INSPECT_TOOL,
  KERNEL_INVOKE_TOOL,
  KERNEL_REMOTE_CONTROL_CONVERSATION_ID,
  KERNEL_REMOTE_CONTROL_DEVICE_NAME_MAX,
  KERNEL_REMOTE_CONTROL_OFFER_PLACE,
  KERNEL_TEMPLATE_VALUE_MAX,
  KERNEL_TEMPLATE_VALUE_NAME,
  KERNEL_TOOL_ERROR_REASON_LINE_MAX,
  MEDIA_ROW_TOOLS,
} from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import { compact } from '../../../shared/reading/loose.ts';
import {
  defaulted,
  either,
  exact,
  isRecord,
  type JsonRecord,
  map,
  nullable,
  orNull,
  type Read,
  type Reader,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, count, digest, is, like, number, oneOf, text } from '../../../shared/reading/values.ts';
import { readActionResultEnvelope, readActionResultState, readWorkTargetRef } from '../../artifacts/workTargetV1.ts';
import {
  readAssistantRunBinaryFact,
  readAssistantRunDependencyFact,
} from '../../conversation-facts/context/kernelToolFacts.ts';
import { CONTROL, items, safeCode, shownLine } from '../../fact-forms/forms.ts';
import { deviceNodeId } from '../../fact-forms/stepIds.ts';
import { readAssistantRunSshFact, readAssistantRunVpnFact } from '../networkSessionFacts.ts';

const limits = ASSISTANT_RUN_KERNEL_DELIVERABLE_LIMITS;
const path = orNull(text(limits.path));
const gapText = shownLine(limits.gapText);
const deliverable = record({
  status: oneOf(['passed', 'failed']),
  path,
  kind: orNull(oneOf(ASSISTANT_RUN_KERNEL_DELIVERABLE_KINDS)),
  sha256: orNull(digest),
  bytes: orNull(count),
  checks: items(
    record({
      name: oneOf(ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECKS),
      state: oneOf(ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECK_STATES),
      reason: orNull(safeCode),
    }),
    { look: limits.checks },
  ),
  /** What is missing from the deliverable. */
  gaps: items(record({ path, code: safeCode, text: record({ zh: gapText, en: gapText }) }), { look: limits.gaps }),
});
export type AssistantRunKernelDeliverableVerification = Read<typeof deliverable>;
export const readAssistantRunKernelDeliverableVerification = orNull(deliverable);

/** Both languages, trimmed; their length counts characters, not code units. */
function shownLines(max: number) {
  const shown = to(text(), sent => {
    const trimmed = sent.trim();
    const fits = trimmed !== '' && trimmed.length <= 2 * max && [...trimmed].length <= max;
    return fits && !CONTROL.test(trimmed) ? trimmed : undefined;
  });
  return exact({ zh: shown, en: shown });
}
const errorReason = exact({
  code: oneOf(ASSISTANT_RUN_KERNEL_TOOL_ERROR_REASON_CODES),
  routed: bool,
  text: shownLines(KERNEL_TOOL_ERROR_REASON_LINE_MAX),
});
const displayTitle = shownLines(ASSISTANT_RUN_KERNEL_TOOL_CALL_DISPLAY_TITLE_MAX);
export const readAssistantRunKernelToolErrorReason = orNull(errorReason);
export const readAssistantRunKernelToolDisplayTitle = orNull(displayTitle);

const unnamed = () => null;
const remoteControlOffer = exact({
  nodeId: deviceNodeId,
  deviceName: defaulted(
    nullable(where(text(KERNEL_REMOTE_CONTROL_DEVICE_NAME_MAX), name => name.trim() !== '' && !CONTROL.test(name))),
    unnamed,
  ),
  conversationId: defaulted(nullable(like(KERNEL_REMOTE_CONTROL_CONVERSATION_ID)), unnamed),
  where: is(KERNEL_REMOTE_CONTROL_OFFER_PLACE),
});
export type AssistantRunRemoteControlOffer = Read<typeof remoteControlOffer>;
export const readAssistantRunRemoteControlOffer = orNull(remoteControlOffer);

/** The name and the value of a placeholder. */
export const templateValueName = like(KERNEL_TEMPLATE_VALUE_NAME);
export const templateValue = either(number(), text(KERNEL_TEMPLATE_VALUE_MAX, 0));
const toolErrorTemplate = record({
  templateKey: oneOf(ASSISTANT_RUN_KERNEL_TOOL_ERROR_TEMPLATES),
  values: map(templateValueName, templateValue),
});

interface Call {
  toolName: string;
  arguments: unknown;
  resultOutcome: (typeof ASSISTANT_RUN_KERNEL_TOOL_RESULT_OUTCOMES)[number] | null;
}

/** The tool that did the work: another one when it was called by its name. */
const workingTool = ({ toolName, arguments: given }: Call) =>
  toolName === KERNEL_INVOKE_TOOL && isRecord(given) && typeof given.name === 'string' ? given.name : toolName;

const ofTool = <Fact extends { tool: string }>(fact: Fact | null, toolName: string): Fact | undefined =>
  fact?.tool === toolName ? fact : undefined;

const mediaTools: ReadonlySet<string> = new Set(MEDIA_ROW_TOOLS);
const convertTools: ReadonlySet<string> = new Set(FILE_CONVERT_ROW_TOOLS);
/** As Core sent them: who shows the files reads them. */
function filesOf(call: Call, { media, fileConvert }: JsonRecord) {
  const tool = workingTool(call);
  const isOk = call.resultOutcome === 'ok';
  return {
    media: isOk && mediaTools.has(tool) && isRecord(media) && media.tool === tool ? media : undefined,
    fileConvert:
      (isOk || call.resultOutcome === 'tool_error') && convertTools.has(tool) && isRecord(fileConvert)
        ? fileConvert
        : undefined,
  };
}

/** How far the action of a call got, and on what: from its envelope, else from the row. */
function actionResultOf(row: JsonRecord) {
  const actionResult = readActionResultEnvelope(row.actionResult);
  const state = row.resultState ?? undefined;
  return {
    resultState: actionResult?.state ?? (state === undefined ? undefined : readActionResultState(state)),
    actualTarget: actionResult?.actualTarget ?? readWorkTargetRef(row.actualTarget) ?? undefined,
    actionResult,
  };
}

export function kernelCallFacts(call: Call, row: JsonRecord) {
  const { toolName, resultOutcome } = call;
  const isSettled = resultOutcome !== null;
  const failed = resultOutcome === 'tool_error';
  const vpn = ofTool(readAssistantRunVpnFact(row.vpn), toolName);
  const found = <Fact>(applies: boolean, read: Reader<Fact | null>, value: unknown): Fact | undefined =>
    applies ? (read(value) ?? undefined) : undefined;
  return compact({
    toolErrorTemplate: found(failed, toolErrorTemplate, row),
    vpn,
    ssh: vpn ? undefined : ofTool(readAssistantRunSshFact(row.ssh), toolName),
    binary: found(toolName === KERNEL_BINARY_INSPECT_TOOL, readAssistantRunBinaryFact, row.binary),
    dependency: failed ? ofTool(readAssistantRunDependencyFact(row.dependency), toolName) : undefined,
    ...filesOf(call, row),
    remoteControlOffer: found(isSettled, remoteControlOffer, row.remoteControlOffer),
    ...(isSettled && actionResultOf(row)),
    displayTitle: displayTitle(row.displayTitle),
    errorReason: found(failed, errorReason, row.errorReason),
  });
}

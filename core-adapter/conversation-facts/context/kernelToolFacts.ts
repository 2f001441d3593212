/** What a device tool found in a program file, and which programs it missed. Each fact reads whole or not at all. */
import {
  ASSISTANT_RUN_BINARY_ATTACHMENT_PARTS,
  ASSISTANT_RUN_BINARY_FACT_STATES,
  ASSISTANT_RUN_BINARY_FILE_KINDS,
  ASSISTANT_RUN_KERNEL_TOOL_FACTS_LIMITS,
  ASSISTANT_RUN_KERNEL_TOOL_FACTS_RUNNER_FEATURE,
  BINARY_ARCHITECTURE,
  BINARY_REASON_CODE,
  KERNEL_TOOL_FACT_COUNT_MAX,
  KERNEL_TOOL_NAME,
  MISSING_PROGRAM,
} from '../../../core-contracts/run-step-facts/kernel/kernelTools.ts';
import { exact, list, nullable, optional, orNull, type Read, where } from '../../../shared/reading/read.ts';
import { bool, digest, int, is, like, number, oneOf, text } from '../../../shared/reading/values.ts';
import { attachmentId } from '../../fact-forms/forms.ts';

export {
  ASSISTANT_RUN_BINARY_FACT_STATES,
  ASSISTANT_RUN_BINARY_FILE_KINDS,
  ASSISTANT_RUN_KERNEL_TOOL_FACTS_LIMITS,
  ASSISTANT_RUN_KERNEL_TOOL_FACTS_RUNNER_FEATURE,
};

const limits = ASSISTANT_RUN_KERNEL_TOOL_FACTS_LIMITS;
const plainText = (max: number) => like(/^[^\u0000-\u001f]+$/, max);
const architecture = like(BINARY_ARCHITECTURE, limits.architecture);
const found = nullable(int(0, KERNEL_TOOL_FACT_COUNT_MAX));

const file = exact({
  name: nullable(plainText(limits.fileName)),
  sha256: nullable(digest),
  bytes: nullable(where(number(0), Number.isInteger)),
  kind: nullable(oneOf(ASSISTANT_RUN_BINARY_FILE_KINDS)),
});
const signature = exact({
  identifier: nullable(plainText(limits.identifier)),
  teamId: nullable(plainText(limits.teamId)),
  authority: list(plainText(limits.authority), limits.authorities),
  hardenedRuntime: bool,
  notarized: bool,
});

const attachment = where(
  exact({
    attachmentId,
    contentHash: digest,
    part: oneOf(ASSISTANT_RUN_BINARY_ATTACHMENT_PARTS),
    arch: nullable(architecture),
    bytes: int(1),
  }),
  ({ part, arch }) => (part === 'slice') === (arch !== null),
);
export type AssistantRunBinaryAttachmentFact = Read<typeof attachment>;

/** The one reason that these states can have. */
const REASONS = new Map([
  ['not_macho', 'binary_not_macho'],
  ['needs_dependency', 'needs_dependency'],
]);

const binary = where(
  exact({
    v: is(1),
    state: oneOf(ASSISTANT_RUN_BINARY_FACT_STATES),
    file: nullable(file),
    architectures: list(architecture, limits.architectures),
    signature: nullable(signature),
    linkedLibraryCount: found,
    entitlementCount: found,
    urlHitCount: found,
    reportPath: nullable(plainText(limits.reportPath)),
    reasonCode: nullable(like(BINARY_REASON_CODE)),
    message: nullable(text(limits.message)),
    attachment: optional(attachment),
  }),
  ({ state, reasonCode, ...fact }) => {
    if (state === 'ok') return reasonCode === null;
    const results = [
      fact.signature,
      fact.linkedLibraryCount,
      fact.entitlementCount,
      fact.urlHitCount,
      fact.reportPath,
      fact.attachment ?? null,
    ];
    return (
      reasonCode !== null &&
      reasonCode === (REASONS.get(state) ?? reasonCode) &&
      fact.architectures.length === 0 &&
      results.every(result => result === null)
    );
  },
);
export type AssistantRunBinaryFact = Read<typeof binary>;

const dependencies = exact({
  v: is(1),
  tool: like(KERNEL_TOOL_NAME),
  missing: list(
    exact({
      name: like(MISSING_PROGRAM, limits.dependencyName),
      installHint: nullable(plainText(limits.installHint)),
    }),
    limits.missing,
  ),
});
export type AssistantRunDependencyFact = Read<typeof dependencies>;

export const readAssistantRunBinaryFact = orNull(binary);
export const readAssistantRunBinaryAttachmentFact = orNull(attachment);
export const readAssistantRunDependencyFact = orNull(dependencies);

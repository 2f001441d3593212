/** Reads what a media tool wrote for a conversation. Any fault makes the whole unreadable. */
import {
  ASSISTANT_MEDIA_CONVERT_OPERATIONS,
  ASSISTANT_MEDIA_FORMAT_NAME,
  ASSISTANT_MEDIA_IMAGE_MIME_TYPES,
  ASSISTANT_MEDIA_IMAGE_OPERATIONS,
  ASSISTANT_MEDIA_OUTPUT_EXECUTION_MODES,
  ASSISTANT_MEDIA_OUTPUT_FACT_TOOLS,
  ASSISTANT_MEDIA_OUTPUT_LIMITS,
  ASSISTANT_MEDIA_OUTPUT_MAX_BYTES,
  ASSISTANT_MEDIA_OUTPUT_MIME_TYPES,
  ASSISTANT_MEDIA_OUTPUT_NOT_KEPT_REASONS,
  ASSISTANT_MEDIA_OUTPUT_OPERATIONS,
  type AssistantMediaOutputFactTool,
} from '../../core-contracts/attachments/mediaOutput.ts';
import { ATTACHMENT_FILE_NAME, ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { exact, list, nullable, orNull, type Read, where } from '../../shared/reading/read.ts';
import { count, digest, int, is, like, number, oneOf } from '../../shared/reading/values.ts';

const limits = ASSISTANT_MEDIA_OUTPUT_LIMITS;
const name = like(ATTACHMENT_FILE_NAME);
const attachmentId = like(ATTACHMENT_ID);
const format = like(ASSISTANT_MEDIA_FORMAT_NAME);
const dimension = nullable(int(1, limits.dimension));

const outputs = where(
  list(
    exact({
      name,
      attachmentId,
      sha256: digest,
      bytes: int(1, ASSISTANT_MEDIA_OUTPUT_MAX_BYTES),
      mime: oneOf(ASSISTANT_MEDIA_OUTPUT_MIME_TYPES),
    }),
    limits.outputs,
  ),
  written => new Set(written.map(one => one.attachmentId)).size === written.length,
);

const fact = exact({
  v: is(1),
  tool: oneOf(ASSISTANT_MEDIA_OUTPUT_FACT_TOOLS),
  executionMode: oneOf(ASSISTANT_MEDIA_OUTPUT_EXECUTION_MODES),
  operation: nullable(oneOf(ASSISTANT_MEDIA_OUTPUT_OPERATIONS)),
  input: nullable(exact({ attachmentId, name })),
  outputs,
  notKept: list(exact({ name, bytes: count, reason: oneOf(ASSISTANT_MEDIA_OUTPUT_NOT_KEPT_REASONS) }), limits.outputs),
  facts: list(
    exact({
      name: nullable(name),
      durationSec: nullable(number(0)),
      container: nullable(format),
      width: dimension,
      height: dimension,
      streams: list(exact({ type: like(/^[a-z]{1,16}$/), codec: format }), limits.streams),
    }),
    limits.facts,
  ),
});
export type AssistantRunMediaOutputFact = Read<typeof fact>;

const includes = (all: readonly unknown[], one: unknown) => all.includes(one);
const imageTool =
  (tool: keyof typeof ASSISTANT_MEDIA_IMAGE_OPERATIONS) =>
  ({ input, operation, outputs, notKept }: AssistantRunMediaOutputFact) =>
    input !== null &&
    includes(ASSISTANT_MEDIA_IMAGE_OPERATIONS[tool], operation) &&
    outputs.length === 1 &&
    includes(ASSISTANT_MEDIA_IMAGE_MIME_TYPES, outputs[0]?.mime) &&
    notKept.length === 0;

const FITS: Record<AssistantMediaOutputFactTool, (fact: AssistantRunMediaOutputFact) => boolean> = {
  'media.probe': ({ input, operation, outputs, notKept }) =>
    input !== null && operation === null && outputs.length === 0 && notKept.length === 0,
  'media.convert': ({ input, operation, outputs, notKept }) =>
    input !== null &&
    includes(ASSISTANT_MEDIA_CONVERT_OPERATIONS, operation) &&
    outputs.length === 1 &&
    notKept.length === 0,
  'skill.run': ({ input, operation }) => input === null && operation === null,
  'image.transform': imageTool('image.transform'),
  'image.edit': imageTool('image.edit'),
};

/** Only a model edits images, and Core's own sandbox only transforms them. */
const runsThere = ({ tool, executionMode }: AssistantRunMediaOutputFact) =>
  (tool === 'image.edit') === (executionMode === 'image_model') &&
  (executionMode !== 'core_sandbox' || tool === 'image.transform');

export const readAssistantRunMediaOutputFact = orNull(where(fact, read => FITS[read.tool](read) && runsThere(read)));

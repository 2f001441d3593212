/** What happened with a connector, and the messages that it offers to start from. */
import { mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { mcpProjectId } from '../../core-contracts/mcp/kernelBodies.ts';
import {
  exact,
  isRecord,
  list,
  map,
  nullable,
  optional,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  variants,
} from '../../shared/reading/read.ts';
import { bool, cut, digest, id, int, is, number, oneOf, text, time } from '../../shared/reading/values.ts';
import { MCP_DEVICE_TOOLS_MAX } from './directory.ts';
import { safeCode } from './forms.ts';
import { protocolVersion } from './registry.ts';

export const KERNEL_MCP_SERVER_LOGS_LIMITS = Object.freeze({ defaultEvents: 50, maxEvents: 200 });

/** Any other key makes the log unreadable: so no variable and no header can ever be in it. */
const KERNEL_MCP_SERVER_LOGS_DETAIL_KEYS = [
  ...['site', 'deviceId', 'reportedBy', 'source', 'process', 'toolCount', 'reason', 'restarts'],
  ...['protocolVersion', 'mode', 'httpStatus', 'oauth', 'missing'],
] as const;
const fact: Reader<string | number | boolean | null> = value =>
  value === null ? null : (bool(value) ?? number()(value) ?? text(200, 0)(value));

const event = variants('kind', {
  call: exact({
    kind: is('call'),
    at: time,
    runId: mcpProjectId,
    toolCallId: id('agent_tool_call'),
    operation: oneOf(['tools/call', 'resources/read']),
    tool: nullable(text(128)),
    outcome: safeCode,
    sideEffectOutcome: oneOf(['succeeded', 'failed', 'unknown', 'not_applicable']),
    jsonRpcErrorCode: nullable(int()),
    autoRetried: bool,
    site: oneOf(['core', 'runner']),
  }),
  tool_snapshot: exact({
    kind: is('tool_snapshot'),
    at: time,
    configDigest: digest,
    toolCount: int(0, MCP_DEVICE_TOOLS_MAX),
    protocolVersion: nullable(protocolVersion),
  }),
});

const serverLogs = exact({
  ok: is(true),
  serverId: mcpServerId,
  site: oneOf(['device', 'cloud']),
  state: nullable(
    exact({ status: safeCode, detail: map(oneOf(KERNEL_MCP_SERVER_LOGS_DETAIL_KEYS), fact), updatedAt: time }),
  ),
  events: list(event, KERNEL_MCP_SERVER_LOGS_LIMITS.maxEvents),
  /** There are older ones. */
  truncated: bool,
});
export type KernelMcpServerLogs = Omit<Read<typeof serverLogs>, 'ok'>;

export function readKernelMcpServerLogs(payload: unknown): KernelMcpServerLogs | null {
  const read = serverLogs(payload);
  if (!read) return null;
  const { ok, ...logs } = read;
  return logs;
}

const cutText =
  (max: number): Reader<string> =>
  value =>
    typeof value === 'string' ? cut(value, max) : undefined;
const prompt = record({
  name: text(512),
  description: orNull(cutText(2_000)),
  arguments: or(
    (value: unknown) =>
      Array.isArray(value)
        ? readable(record({ name: text(200), description: orNull(cutText(500)), required: or(is(true), false) }))(
            value.slice(0, 32),
          )
        : undefined,
    [],
  ),
});
export type KernelMcpPrompt = Read<typeof prompt>;
export const readKernelMcpPrompts = (payload: unknown): KernelMcpPrompt[] | null =>
  isRecord(payload) ? (readable(prompt, { look: 200 })(own(payload, 'prompts')) ?? null) : null;

const renderedPrompt = record({
  role: is('user'),
  provenance: is('mcp_prompt'),
  source: record({ serverId: mcpServerId, name: text(512) }),
  text: text(100_000, 0),
});
export const readKernelMcpRenderedPrompt = (payload: unknown): Read<typeof renderedPrompt> | null =>
  isRecord(payload) ? (renderedPrompt(own(payload, 'content')) ?? null) : null;

export const KERNEL_MCP_RESULT_IMAGE_LIMITS = Object.freeze({
  images: 4,
  maxBytes: 5 * 1024 * 1024,
  omitted: 64,
  dataChars: 7_000_000,
});
const reason = oneOf([
  ...['count_cap', 'too_large', 'mime_unsupported', 'invalid_data', 'dimensions_too_large', 'animated_gif'],
  ...['not_an_image', 'model_no_vision', 'data_policy', 'store_failed'],
]);
const { images, maxBytes, omitted } = KERNEL_MCP_RESULT_IMAGE_LIMITS;

/** Which pictures of a result went on to the model, and what was left out. */
export const readKernelMcpResultImages = orNull(
  exact({
    images: list(
      exact({
        ordinal: int(1, images),
        mimeType: oneOf(['image/png', 'image/jpeg', 'image/webp', 'image/gif']),
        byteLength: int(1, maxBytes),
        sha256: digest,
        width: int(1, 8_000),
        height: int(1, 8_000),
        source: oneOf(['image', 'resource']),
        delivered: bool,
        attachmentId: nullable(id('assistant_attachment')),
        reason: optional(reason),
      }),
      images,
    ),
    omitted: list(
      exact({ type: oneOf(['image', 'audio', 'resource']), mimeType: text(100, 0), byteLength: int(0), reason }),
      omitted,
    ),
  }),
);

const reset = exact({ serverId: mcpServerId, reset: int(0, 1_024) });
/** How many stopped connections the Runner forgot, so that the next use starts the server again. */
export function readKernelMcpSessionsReset(value: unknown, serverId: string): Read<typeof reset> | null {
  const read = reset(value);
  return read?.serverId === serverId ? read : null;
}

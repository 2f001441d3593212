/** What connectors are asked for, and what came of it: the same for those on a computer and those in the cloud. */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import type { McpSideEffectClass } from '../../core-contracts/mcp/values.ts';
import { parsedJson } from '../../shared/json.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { type ConnectorPlace, isOwnWord, type UseOptions, withConnector } from './client.ts';
import { ConnectorFailure } from './failure.ts';
import { filledIn } from './forms.ts';

export type ConnectorWish =
  | { kind: 'look' }
  /** With the words of the person, which become its arguments. */
  | { kind: 'call'; tool: string; words: string }
  | { kind: 'prompt'; name: string; arguments: Record<string, string> };

export interface OfferedTool {
  name: string;
  title: string | null;
  description: string | null;
  /** Null where the connector doesn't say. */
  sideEffectClass: McpSideEffectClass | null;
}
export interface Listed {
  tools: OfferedTool[];
  prompts: JsonRecord[];
  protocolVersion: string | null;
}

export interface ConnectorAnswer {
  outcome: 'succeeded' | 'failed' | 'timed_out';
  /** Of the connector itself. */
  text?: string;
  jsonRpcErrorCode?: number;
  listed?: Listed;
  /** Whether a call was carried out nobody knows. */
  isUnclear?: boolean;
  /** It can't be used at all. */
  state?: Pick<ConnectorFailure, 'status' | 'detail'>;
}

export const askOf = (place: ConnectorPlace, wish: ConnectorWish, options: UseOptions): Promise<ConnectorAnswer> =>
  withConnector(place, (client, request) => WORK[wish.kind](client, wish as never, request), options);

export function failedWith(error: unknown): ConnectorAnswer {
  if (isOwnWord(error)) {
    return { outcome: 'failed', text: error.message.replace(/^MCP error -?\d+: /, ''), jsonRpcErrorCode: error.code };
  }
  const { status, detail, isUnclear } =
    error instanceof ConnectorFailure ? error : new ConnectorFailure('failed', 'connector_failed');
  if (!(error instanceof ConnectorFailure)) console.error(error);
  return { outcome: detail.reason === 'no_answer' ? 'timed_out' : 'failed', state: { status, detail }, isUnclear };
}

type Work<Kind> = (
  client: Client,
  wish: Extract<ConnectorWish, { kind: Kind }>,
  options: RequestOptions,
) => Promise<ConnectorAnswer>;
const WORK: { [Kind in ConnectorWish['kind']]: Work<Kind> } = {
  async look(client, _, options) {
    const can = client.getServerCapabilities();
    const tools = can?.tools ? await toolsOf(client, options) : [];
    const prompts = can?.prompts ? (await client.listPrompts({}, options)).prompts : [];
    return {
      outcome: 'succeeded',
      listed: {
        tools: tools.map(({ name, title, description, annotations = {} }) => ({
          name,
          title: title ?? annotations.title ?? null,
          description: description ?? null,
          sideEffectClass: annotations.readOnlyHint ? 'read' : annotations.destructiveHint ? 'destructive' : null,
        })),
        prompts,
        protocolVersion: (client.transport as { protocolVersion?: string }).protocolVersion ?? null,
      },
    };
  },

  async call(client, { tool: name, words }, options) {
    const tool = (await toolsOf(client, options)).find(one => one.name === name);
    const json = parsedJson(words);
    const given = isRecord(json) ? json : filledIn(tool?.inputSchema ?? {}, words);
    const { content, isError } = await client.callTool({ name, arguments: given }, undefined, options);
    const texts = (content as { type: string; text?: string; mimeType?: string }[]).map(
      ({ type, text, mimeType }) => text ?? `[${[type, mimeType].filter(Boolean).join(': ')}]`,
    );
    return { outcome: isError ? 'failed' : 'succeeded', text: texts.join('\n\n') };
  },

  async prompt(client, { name, arguments: given }, options) {
    const { messages } = await client.getPrompt({ name, arguments: given }, options);
    const texts = messages.map(({ content }) => ('text' in content ? content.text : `[${content.type}]`));
    return { outcome: 'succeeded', text: texts.join('\n\n') };
  },
};

async function toolsOf(client: Client, options: RequestOptions) {
  const found = [];
  let cursor: string | undefined;
  do {
    const page = await client.listTools({ ...(cursor !== undefined && { cursor }) }, options);
    found.push(...page.tools);
    cursor = page.nextCursor;
  } while (cursor !== undefined);
  return found;
}

/** MCP servers that run on this computer. */
import { event } from '../group.ts';
import { guardedRequest, request } from '../request.ts';
import type { OperationResult } from './operation.ts';
import { id, wholeText, word } from './runnerArguments.ts';

export interface McpImportScan {
  nodeId: string | null;
  scannedAt: string | null;
  /** Programs of this computer that know servers, and the servers that they know. */
  sources: number;
  drafts: number;
  /** What Core took of them. It then lists what can be imported. */
  stored: number;
  sourceChanges: number;
}

export const deviceMcpRequests = {
  'localRunner:mcpImportScan': guardedRequest(request<[], OperationResult<McpImportScan>>()()),
  /** For a credential that the import did not find here. */
  'localRunner:storeMcpKeychainValue': guardedRequest(
    request<[ref: string, value: string], OperationResult<{ stored: true }>>()(word(256), wholeText),
  ),
  /** With the connector that it was for. */
  'localRunner:removeMcpKeychainValue': guardedRequest(
    request<[ref: string], OperationResult<{ removed: true }>>()(word(256)),
  ),
  'localRunner:mcpSessionsReset': guardedRequest(
    request<[serverId: string], OperationResult<{ serverId: string; reset: number }>>()(id),
  ),
};

export const deviceMcpEvents = {
  /** Core has a new list of this server's tools. */
  'localRunner:mcpServerSnapshot': event<{ serverId: string }>(),
};

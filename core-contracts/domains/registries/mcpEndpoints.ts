/** The MCP endpoints that Core knows by itself, with what each offers. Their addresses are assumed. */
import { SERVICE_DOMAIN } from '../../previews/origins.ts';
import type { AvailabilityState } from './operations.ts';

export interface McpEndpointRow {
  mcpId: string;
  mcpVendor: string;
  endpoint: string;
  authType: 'oauth2' | 'none';
  authScope?: string;
  exposedTools: readonly { toolId: string; mcpToolName: string }[];
  exposedPrompts: readonly string[];
  exposedResources: readonly string[];
  availability: AvailabilityState;
  tenantScope: 'organization' | 'team' | 'account';
  networkScope: 'cloud' | 'desktop_local';
  allowedDataClasses: readonly string[];
  auditTraceLevel: 'full' | 'minimal';
}

const inside = (name: string) => `https://${name}.mcp.internal.${SERVICE_DOMAIN}/`;
const tools = (names: Readonly<Record<string, string>>) =>
  Object.entries(names).map(([toolId, mcpToolName]) => ({ toolId, mcpToolName }));

const ROWS: readonly McpEndpointRow[] = [
  {
    mcpId: 'mcp.github_enterprise',
    mcpVendor: 'GitHub',
    endpoint: inside('github'),
    authType: 'oauth2',
    authScope: 'repo read:org workflow',
    exposedTools: tools({
      'tool.gh.pr_create': 'create_pull_request',
      'tool.gh.pr_list': 'list_pull_requests',
      'tool.gh.pr_view': 'view_pull_request',
      'tool.gh.pr_comment': 'comment_on_pull_request',
      'tool.gh.issue_create': 'create_issue',
      'tool.gh.actions_list': 'list_actions_runs',
    }),
    exposedPrompts: ['prompt.github.pr_triage', 'prompt.github.release_notes'],
    exposedResources: ['resource.github.repositories', 'resource.github.pull_requests'],
    availability: 'partial',
    tenantScope: 'organization',
    networkScope: 'cloud',
    allowedDataClasses: ['safe_read_only', 'cloud_write', 'account_sensitive'],
    auditTraceLevel: 'full',
  },
  {
    mcpId: 'mcp.slack_enterprise',
    mcpVendor: 'Slack',
    endpoint: inside('slack'),
    authType: 'oauth2',
    authScope: 'channels:read chat:write users:read',
    exposedTools: [],
    exposedPrompts: ['prompt.slack.thread_summary', 'prompt.slack.incident_update'],
    exposedResources: ['resource.slack.channels', 'resource.slack.threads'],
    availability: 'stub',
    tenantScope: 'organization',
    networkScope: 'cloud',
    allowedDataClasses: ['safe_read_only', 'external_side_effect', 'account_sensitive'],
    auditTraceLevel: 'full',
  },
  {
    mcpId: 'mcp.google_drive_enterprise',
    mcpVendor: 'Google Drive',
    endpoint: inside('google-drive'),
    authType: 'oauth2',
    authScope: 'drive.readonly drive.metadata.readonly',
    exposedTools: [],
    exposedPrompts: ['prompt.drive.document_brief'],
    exposedResources: ['resource.drive.files', 'resource.drive.shared_drives'],
    availability: 'stub',
    tenantScope: 'team',
    networkScope: 'cloud',
    allowedDataClasses: ['safe_read_only', 'account_sensitive', 'sensitive_data_class'],
    auditTraceLevel: 'full',
  },
  {
    mcpId: 'mcp.notion_personal',
    mcpVendor: 'Notion',
    endpoint: inside('notion'),
    authType: 'oauth2',
    authScope: 'read_content insert_content update_content',
    exposedTools: [],
    exposedPrompts: ['prompt.notion.page_summary', 'prompt.notion.personal_plan'],
    exposedResources: ['resource.notion.pages', 'resource.notion.databases'],
    availability: 'stub',
    tenantScope: 'account',
    networkScope: 'cloud',
    allowedDataClasses: ['safe_read_only', 'cloud_write', 'account_sensitive'],
    auditTraceLevel: 'minimal',
  },
  {
    mcpId: 'mcp.local_filesystem_personal',
    mcpVendor: 'Local Filesystem',
    endpoint: 'stdio://veskbrell-filesystem-mcp',
    authType: 'none',
    exposedTools: [],
    exposedPrompts: ['prompt.local_filesystem.organize_workspace'],
    exposedResources: ['resource.local_filesystem.workspace'],
    availability: 'stub',
    tenantScope: 'account',
    networkScope: 'desktop_local',
    allowedDataClasses: ['safe_read_only', 'local_file_access'],
    auditTraceLevel: 'minimal',
  },
];

export const MCP_ENDPOINT_REGISTRY: ReadonlyMap<string, McpEndpointRow> = new Map(
  ROWS.map(row => [row.mcpId, Object.freeze(row)]),
);
export const MCP_ENDPOINT_IDS: readonly string[] = Object.freeze([...MCP_ENDPOINT_REGISTRY.keys()].sort());

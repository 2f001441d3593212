/** Single actions with typed input, in families that share their defaults. */
import type { AvailabilityState, NodeKind } from './operations.ts';
import {
  anyObject,
  closedSchema,
  coreToolInputSchema,
  envelopeSchema,
  filledText,
  type JsonSchema,
  listOfObjects,
} from './schemas.ts';

export interface ToolRow {
  toolId: string;
  displayName: string;
  domain: string;
  availability: AvailabilityState;
  inputSchema: JsonSchema;
  outputSchema: JsonSchema;
  errorCodes: readonly string[];
  riskLevel: string;
  permissionClass: string;
  eligibleNodeKinds: readonly NodeKind[];
  forbiddenNodeKinds: readonly NodeKind[];
  boundCapabilities: readonly string[];
  boundEngines: readonly string[];
  sideEffects: string;
  auditTraceLevel: string;
  description: string;
}

// assumed
export const TOOL_RECEIPT_SCHEMA = closedSchema('Vesk Core tool receipt', ['requestId', 'toolId', 'status'], {
  requestId: filledText,
  toolId: filledText,
  status: filledText,
  output: anyObject,
  artifacts: listOfObjects(),
  error: anyObject,
});
export const SSH_TOOL_INPUT_SCHEMA = envelopeSchema('Vesk Core ssh tool input', {
  targetId: filledText,
  command: filledText,
  limits: anyObject,
});
export const GIT_TOOL_INPUT_SCHEMA = envelopeSchema('Vesk Core git tool input', {
  repository: filledText,
  arguments: anyObject,
});
export const DATABASE_TOOL_INPUT_SCHEMA = envelopeSchema('Vesk Core database tool input', {
  targetId: filledText,
  query: filledText,
  arguments: anyObject,
});
export const DOCKER_TOOL_INPUT_SCHEMA = envelopeSchema('Vesk Core docker tool input', {
  targetId: filledText,
  arguments: anyObject,
});
export const SSH_NODES: readonly NodeKind[] = Object.freeze(['cloud_runtime', 'desktop', 'remote_worker']);
export const GIT_NODES: readonly NodeKind[] = Object.freeze(['cloud_runtime', 'desktop', 'remote_worker']);
export const FORBID_BROWSER_AND_MOBILE: readonly NodeKind[] = Object.freeze(['web_workbench', 'ios', 'android']);

type Overrides = Partial<Pick<ToolRow, 'errorCodes' | 'riskLevel' | 'sideEffects'>>;
type Family = Omit<ToolRow, 'toolId' | 'displayName' | 'description' | 'domain'>;

const family =
  (domainOf: (toolId: string) => string, shared: Family) =>
  (toolId: string, displayName: string, description: string, overrides: Overrides = {}): ToolRow => ({
    toolId,
    displayName,
    domain: domainOf(toolId),
    ...shared,
    errorCodes: overrides.errorCodes ?? shared.errorCodes,
    riskLevel: overrides.riskLevel ?? shared.riskLevel,
    sideEffects: overrides.sideEffects ?? shared.sideEffects,
    description,
  });

const developer = {
  availability: 'partial',
  outputSchema: TOOL_RECEIPT_SCHEMA,
  riskLevel: 'medium',
  permissionClass: 'local_app_control',
  eligibleNodeKinds: GIT_NODES,
  forbiddenNodeKinds: FORBID_BROWSER_AND_MOBILE,
  boundEngines: ['engine.vesk_llm', 'engine.manus_style'],
  sideEffects: 'writes_user_data',
  auditTraceLevel: 'full',
} as const satisfies Partial<Family>;

export const sshTool = family(() => 'ssh', {
  ...developer,
  inputSchema: SSH_TOOL_INPUT_SCHEMA,
  errorCodes: ['ssh_auth_failed', 'ssh_connection_refused', 'ssh_session_lost', 'ssh_remote_error'],
  eligibleNodeKinds: SSH_NODES,
  boundCapabilities: ['developer.ssh'],
});

export const gitTool = family(toolId => (toolId.startsWith('tool.gh.') ? 'github_cli' : 'git'), {
  ...developer,
  inputSchema: GIT_TOOL_INPUT_SCHEMA,
  errorCodes: ['git_not_a_repo', 'git_dirty_tree', 'git_conflict', 'git_remote_error', 'git_auth_failed'],
  riskLevel: 'low',
  permissionClass: 'cloud_write',
  boundCapabilities: ['developer.git'],
  boundEngines: ['engine.vesk_llm', 'engine.claude_code'],
});

export const dbTool = family(() => 'database', {
  ...developer,
  inputSchema: DATABASE_TOOL_INPUT_SCHEMA,
  errorCodes: [
    'db_connection_refused',
    'db_authentication_failed',
    'db_query_timeout',
    'db_constraint_violation',
    'db_lock_timeout',
    'db_table_not_found',
    'db_permission_denied',
    'db_disk_full',
  ],
  boundCapabilities: ['developer.database'],
});

export const dockerTool = family(() => 'docker', {
  ...developer,
  inputSchema: DOCKER_TOOL_INPUT_SCHEMA,
  errorCodes: [
    'docker_daemon_unreachable',
    'docker_image_not_found',
    'docker_container_not_found',
    'docker_build_failed',
    'docker_registry_error',
    'docker_disk_full',
  ],
  boundCapabilities: ['developer.docker'],
});

type CoreToolOptions = Pick<
  ToolRow,
  | 'toolId'
  | 'displayName'
  | 'domain'
  | 'permissionClass'
  | 'eligibleNodeKinds'
  | 'boundCapabilities'
  | 'boundEngines'
  | 'description'
> &
  Partial<Pick<ToolRow, 'availability' | 'errorCodes' | 'riskLevel' | 'sideEffects' | 'auditTraceLevel'>>;

export const coreTool = (options: CoreToolOptions): ToolRow => ({
  toolId: options.toolId,
  displayName: options.displayName,
  domain: options.domain,
  availability: options.availability ?? 'partial',
  inputSchema: coreToolInputSchema(options.domain),
  outputSchema: TOOL_RECEIPT_SCHEMA,
  errorCodes: options.errorCodes ?? ['permission_denied', 'invalid_input', 'runtime_unavailable', 'operation_timeout'],
  riskLevel: options.riskLevel ?? 'medium',
  permissionClass: options.permissionClass,
  eligibleNodeKinds: options.eligibleNodeKinds,
  forbiddenNodeKinds: [],
  boundCapabilities: options.boundCapabilities,
  boundEngines: options.boundEngines,
  sideEffects: options.sideEffects ?? 'reads_user_data',
  auditTraceLevel: options.auditTraceLevel ?? 'full',
  description: options.description,
});

export const ARTIFACT_NODE_KINDS: readonly NodeKind[] = Object.freeze([
  'cloud_runtime',
  'web_workbench',
  'desktop',
  'ios',
  'android',
  'remote_worker',
]);
export const ARTIFACT_PRINT_TOOLS = Object.freeze(['tool.artifact.html_generator', 'tool.artifact.pdf_renderer']);
export const ARTIFACT_OFFICE_TOOLS = Object.freeze(['tool.artifact.docx_renderer']);
export const ARTIFACT_SLIDE_TOOLS = Object.freeze(['tool.artifact.pptx_renderer']);
export const ARTIFACT_SHEET_TOOLS = Object.freeze(['tool.artifact.xlsx_renderer']);

const renderer = (toolId: string, format: string) =>
  coreTool({
    toolId,
    displayName: `${format} artifact`,
    domain: 'artifact',
    permissionClass: 'cloud_write',
    eligibleNodeKinds: ARTIFACT_NODE_KINDS,
    boundCapabilities: [],
    boundEngines: [],
    description: `Writes an artifact as ${format}.`,
  });

/** Only tools that other tables name. */
const TOOLS: readonly ToolRow[] = [
  gitTool('tool.gh.pr_create', 'Create pull request', 'Opens a pull request.'),
  gitTool('tool.gh.pr_list', 'List pull requests', 'Lists the pull requests of a repository.'),
  gitTool('tool.gh.pr_view', 'View pull request', 'Reads one pull request.'),
  gitTool('tool.gh.pr_comment', 'Comment on pull request', 'Writes a comment on a pull request.'),
  gitTool('tool.gh.issue_create', 'Create issue', 'Opens an issue.'),
  gitTool('tool.gh.actions_list', 'List workflow runs', 'Lists the runs of a repository’s workflows.'),
  renderer('tool.artifact.html_generator', 'HTML'),
  renderer('tool.artifact.pdf_renderer', 'PDF'),
  renderer('tool.artifact.docx_renderer', 'DOCX'),
  renderer('tool.artifact.pptx_renderer', 'PPTX'),
  renderer('tool.artifact.xlsx_renderer', 'XLSX'),
];
const TOOL_REGISTRY: ReadonlyMap<string, ToolRow> = new Map(TOOLS.map(row => [row.toolId, row]));
export const TOOL_IDS: readonly string[] = Object.freeze([...TOOL_REGISTRY.keys()].sort());

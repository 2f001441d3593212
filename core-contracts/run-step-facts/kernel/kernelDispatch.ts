/** Values are assumed where nothing else is said. */

/** How Core refuses the tool calls of its agent kernel before they run. */

/** Refusals that tell the user how to make the tool available. */
export const ASSISTANT_RUN_KERNEL_AVAILABILITY_CODES = [
  'needs_device',
  'needs_dependency',
  'disabled_by_policy', // assumed
] as const; // agreed
export const ASSISTANT_RUN_KERNEL_DISPATCH_CODES = [
  'executor_offline',
  'runner_capability_missing',
  'auth_required',
  'permission_denied',
  'permission_required',
  'tool_unavailable',
  ...ASSISTANT_RUN_KERNEL_AVAILABILITY_CODES,
] as const; // agreed

export const ASSISTANT_RUN_KERNEL_UNAVAILABLE_REASONS = [
  'binding_required',
  'strict_local_cloud_site',
  'site_not_implemented',
  'no_execution_site',
  'model_capability',
  'feature_disabled',
  'not_registered',
] as const;
export const ASSISTANT_RUN_KERNEL_PERMISSION_REASONS = [
  'content_requested_action',
  'user_rule',
  'permission_mode',
  'side_effect',
  'outside_folder',
] as const;
/** What a Local Runner may be too old for. */
export const ASSISTANT_RUN_KERNEL_RUNNER_FEATURES = [
  'kernel_tool_facts',
  'mcp_local_channel',
  'process.run.network_default.v1',
  'evidence.node_get.v1',
  'binary.upload.v1',
  'binary.inspect',
  'file.convert',
  'media.convert',
  'skill.run',
  'ssh',
  'vpn',
  'web.crawl',
] as const;
export const ASSISTANT_RUN_KERNEL_NEEDS_DEVICE_REASONS = [
  'no_device',
  'device_offline',
  'device_outdated',
  'device_not_bound',
  'device_capability',
] as const;
export const ASSISTANT_RUN_KERNEL_DEPENDENCY_INSTALL_KINDS = ['guide', 'action', 'managed'] as const;
export const ASSISTANT_RUN_KERNEL_DISABLED_BY_POLICY_POLICIES = [
  'user',
  'project',
  'conversation',
  'organization',
  'data_policy',
] as const;

export const ASSISTANT_RUN_KERNEL_AVAILABILITY_LIMITS = {
  dependencyName: 200,
  dependencyVersion: 100,
  installGuide: 4_000,
  userMessage: 2_000,
} as const;

/** Names one of the texts that Core and the window render alike. */
export const KERNEL_TEMPLATE_KEY = /^[A-Za-z0-9_.:-]{1,160}$/;
/** The work goes on in the cloud, without a project on this computer: their words are for the model only. */
export const ASSISTANT_RUN_KERNEL_NO_LOCAL_PROJECT_TEMPLATES = ['kernel.dispatch.no_local_folder'] as const;

export const KERNEL_MCP_SERVER_ID = /^[A-Za-z0-9_.-]{1,128}$/; // agreed
/** The place in the settings where a tool is switched on again. */
export const KERNEL_SETTINGS_TARGET = /^[a-z][a-z0-9_.-]{0,119}$/; // agreed

/**
 * How a run reports the tools that its agent calls: which there are, and what their facts may say.
 * Values are assumed where nothing else is said.
 */
import { ASSISTANT_RUN_DOCUMENT_SOURCE_KINDS } from '../conversation-facts/attachmentTask.ts';
import { ASSISTANT_RUN_DOCUMENT_COVERAGE_UNITS } from '../conversation-facts/documentCoverage.ts';
import { RUN_TIMELINE_APPROVAL_RESULTS, RUN_TIMELINE_LINE_LIMIT } from '../factValues.ts';

/** In Core's order: new ones are appended, wherever they belong. */
export const ASSISTANT_RUN_TOOL_STEP_IDS = [
  'tool.project.read_file',
  'tool.project.search',
  'tool.project.list_files',
  'tool.project.propose_patch',
  'tool.sandbox.run_check',
  'tool.web.read_public',
  'tool.device.request_action',
  'tool.skill.run',
  'tool.mcp.call',
  'tool.project.write_file',
  'tool.project.delete_file',
  'tool.project.run_command',
  'tool.project.file_batch',
  'tool.app.runs.list',
  'tool.app.run.get',
  'tool.app.run.events',
  'tool.app.logs.tail',
  'tool.app.processes.list',
  'tool.app.process.output',
  'tool.app.terminal.read',
  'tool.app.changes.list',
  'tool.app.policy.get',
  'tool.app.toolchain.get',
  'tool.app.device.status',
  'tool.app.process.start',
  'tool.app.process.stop',
  'tool.app.terminal.send',
  'tool.app.preview.start',
  'tool.app.preview.stop',
  'tool.app.preview.open_file',
  'tool.app.run.cancel',
  'tool.app.run.resume',
  'tool.app.run.retry_step',
  'tool.app.budget.request',
  'tool.app.chats.search',
  'tool.app.chat.read',
  'tool.app.projects.list',
  'tool.app.project.tree',
  'tool.app.chat.send',
  'tool.app.task.create',
  'tool.app.artifact.share',
  'tool.app.process.restart',
  'tool.app.preview.screenshot',
  'tool.app.preview.probe',
  'tool.document.inspect',
  'tool.document.search',
  'tool.document.read',
  'tool.document.render',
  'tool.memory.search',
  'tool.memory.save',
  'tool.browser.navigate',
  'tool.browser.back',
  'tool.browser.forward',
  'tool.browser.reload',
  'tool.browser.tabs',
  'tool.browser.snapshot',
  'tool.browser.screenshot',
  'tool.browser.read',
  'tool.browser.click',
  'tool.browser.type',
  'tool.browser.select_option',
  'tool.browser.press_key',
  'tool.browser.scroll',
  'tool.browser.hover',
  'tool.browser.wait',
  'tool.browser.act',
] as const; // agreed
export type AssistantRunToolStepId = (typeof ASSISTANT_RUN_TOOL_STEP_IDS)[number];

/** A call passes through them in the order of their ranks; the last two settle it. */
export const ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS = {
  started: 0,
  awaiting_confirmation: 1,
  completed: 2,
  failed: 2,
} as const; // agreed
export type AssistantRunToolStepStatus = keyof typeof ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS;
export const ASSISTANT_RUN_TOOL_STEP_STATUSES = Object.keys(
  ASSISTANT_RUN_TOOL_STEP_STATUS_RANKS,
) as readonly AssistantRunToolStepStatus[]; // agreed
export const ASSISTANT_RUN_TOOL_SETTLED_RANK = 2; // agreed

export const ASSISTANT_RUN_TOOL_LIMITS = {
  title: 300,
  detail: 2_000,
  command: 4_000,
  cwdScope: 1_024,
  /** The end of what a command wrote. */
  tail: 16_384,
  url: 4_096,
  label: 300,
  deviceName: 200,
  count: 100_000_000,
  bytes: Number.MAX_SAFE_INTEGER,
  line: RUN_TIMELINE_LINE_LIMIT,
  /** The parts of a file that were read, or were not. */
  intervals: 1_000,
} as const;

export const ASSISTANT_RUN_TOOL_COMMAND_MODES = ['check', 'command', 'background', 'terminal', 'desktop'] as const;
export const ASSISTANT_RUN_TOOL_COMMAND_NETWORKS = ['off', 'package_registries', 'allowlist', 'on'] as const;
export type AssistantRunToolCommandNetwork = (typeof ASSISTANT_RUN_TOOL_COMMAND_NETWORKS)[number];
export const NETWORK_POLICY_ID = /^network_policy_([a-z0-9][a-z0-9_-]{0,63})$/; // agreed
/** The signal that stopped a command. */
export const COMMAND_SIGNAL = /^SIG[A-Z0-9]{1,16}$/; // agreed
/** The results of a command that did not end well: it said so, took too long, or never ran. */
export const ASSISTANT_RUN_COMMAND_OUTCOME_CODES = [
  'command_exit_nonzero',
  'command_timeout',
  'command_spawn_failed',
] as const; // agreed

export const ASSISTANT_RUN_TOOL_DEVICE_DECISIONS = RUN_TIMELINE_APPROVAL_RESULTS;
export const ASSISTANT_RUN_TOOL_CAPABILITY_KINDS = ['skill', 'mcp'] as const;

/** From where a call was asked for when it came through the relay. */
export const ASSISTANT_RUN_REMOTE_ORIGIN_SURFACES = ['web', 'ios', 'android', 'desktop'] as const;
export const ASSISTANT_RUN_REMOTE_ORIGIN_ACTORS = ['user', 'agent'] as const;

/** Who carried out a call, and who passed it on. */
export const ASSISTANT_RUN_TOOL_HOSTS = ['device', 'core'] as const;
export const ASSISTANT_RUN_TOOL_RELAYS = ['runner', 'core'] as const;

/** What of a bound folder may leave its computer. */
export const ASSISTANT_RUN_TOOL_DATA_POLICY_IDS = [
  'local_project_cloud_model',
  'local_project_minimal_context',
  'strict_local',
] as const; // agreed
/** The tools that such a policy can rule out. */
export const ASSISTANT_RUN_TOOL_DATA_POLICY_FAMILIES = [
  'web',
  'browser',
  'mcp',
  'skill',
  'memory',
  'app',
  'device',
] as const;

export const ASSISTANT_RUN_TOOL_READ_RANGE_UNITS = ASSISTANT_RUN_DOCUMENT_COVERAGE_UNITS;
export const ASSISTANT_RUN_TOOL_READ_COVERAGE_UNIT = 'line';

export const ASSISTANT_RUN_TOOL_DOCUMENT_OPERATIONS = ['inspect', 'search', 'read', 'render'] as const;
export const ASSISTANT_RUN_TOOL_DOCUMENT_FORMATS = ASSISTANT_RUN_DOCUMENT_SOURCE_KINDS;
export const DOCUMENT_DIGEST_REVISION = /^(?:sha256:)?[a-f0-9]{64}$/;

/** Why a probe of a preview got no HTTP answer. */
export const ASSISTANT_RUN_TOOL_PREVIEW_PROBE_REASONS = ['preview_not_open', 'unreachable', 'timeout'] as const; // agreed
export const ASSISTANT_RUN_TOOL_SCREENSHOT_UNAVAILABLE_REASONS = [
  'preview_not_open',
  'page_unreachable',
  'capture_failed',
  'capture_unsupported',
  'host_unavailable',
  'host_timeout',
  'capture_invalid',
  'evidence_quota_exceeded',
  'evidence_unavailable',
] as const;

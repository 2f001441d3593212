/** What this computer and Core keep as settings of the Local Runner, with what holds where nothing was chosen. */
import { oneOf } from '../../shared/reading/values.ts';

/** What of a bound folder's content may leave this computer while the assistant works in it. */
export const LOCAL_DATA_POLICIES = [
  'local_project_cloud_model',
  'local_project_minimal_context',
  'strict_local',
] as const;
export type LocalDataPolicy = (typeof LOCAL_DATA_POLICIES)[number];
export const DEFAULT_LOCAL_DATA_POLICY: LocalDataPolicy = 'local_project_cloud_model';
/** The policies that new folders can be given here. */
export const AVAILABLE_LOCAL_DATA_POLICIES: readonly LocalDataPolicy[] = ['local_project_cloud_model'];

const policy = oneOf(LOCAL_DATA_POLICIES);
export const isLocalDataPolicy = (value: unknown): value is LocalDataPolicy => policy(value) !== undefined;

interface PolicyLabel {
  title: string;
  detail: string;
}
export const LOCAL_DATA_POLICY_LABELS_ZH: Readonly<Record<LocalDataPolicy, PolicyLabel>> = {
  local_project_cloud_model: {
    title: '不上传项目副本，必要片段发给所选模型',
    detail: '文件留在这台电脑；本步需要的文件片段与工具结果会发送给所选云模型（经 Vesk 模型网关）。',
  },
  local_project_minimal_context: {
    title: '不上传项目副本，只发最小上下文',
    detail: '文件留在这台电脑；只发送经本地筛选的最小片段与摘要，不发送完整文件、完整 diff 或终端全文。',
  },
  strict_local: {
    title: '严格本地',
    detail: '只使用本地模型，联网工具与同步关闭；项目内容不离开这台电脑。',
  },
};
export const LOCAL_DATA_POLICY_LABELS_EN: Readonly<Record<LocalDataPolicy, PolicyLabel>> = {
  local_project_cloud_model: {
    title: 'No copy of the project is uploaded; what a step needs goes to the chosen model',
    detail:
      'Files stay on this computer. The excerpts and tool results that a step needs are sent to the chosen cloud model, through the Vesk model gateway.',
  },
  local_project_minimal_context: {
    title: 'No copy of the project is uploaded; only the smallest context is sent',
    detail:
      'Files stay on this computer. Only excerpts and summaries chosen here are sent, never whole files, whole diffs or all of a terminal.',
  },
  strict_local: {
    title: 'Strictly local',
    detail: 'Only local models are used, with network tools and sync off. The project never leaves this computer.',
  },
};

/** How the data policy of a run's folder was found. */
export const RUN_TARGET_DATA_POLICY_RESOLUTIONS = [
  'runner_reported',
  'binding_history',
  'default_unreported',
  'default_legacy_runner',
] as const;

export const DEFAULT_LOCAL_RUNNER_SETTINGS = {
  keepAliveOnQuit: false,
  defaultDataPolicy: DEFAULT_LOCAL_DATA_POLICY,
  defaultPreset: 'project_work',
  agentDispatch: false,
  appScript: true,
  fileConvert: false,
  engineManager: false,
} as const;

/** What may be done to this computer through Core. Core always answers these, and the others only when they were set. */
export const LOCAL_RUNNER_NODE_SETTINGS_DEFAULTS = {
  allowRemoteStatusView: true,
  allowRemoteTaskStart: true,
  allowRemoteDirectoryGrant: true,
  allowRemotePermissionEscalation: true,
} as const;
export const LOCAL_RUNNER_FILE_SETTINGS_DEFAULTS = { allowRemoteFileView: true, allowRemoteFileWrite: true } as const;
export const LOCAL_RUNNER_REMOTE_CONTROL_SETTINGS_DEFAULTS = { allowRemoteControl: true } as const;
export const LOCAL_RUNNER_ATTACHMENT_SETTINGS_DEFAULTS = { allowRemoteAttachmentParse: true } as const;

/** Whether the Runner's requests to Core go through this application, or on its own with headers signed here. */
export const LOCAL_RUNNER_TRANSPORTS = ['host_relay', 'runner_direct'] as const;
export type LocalRunnerTransport = (typeof LOCAL_RUNNER_TRANSPORTS)[number];

/** Announced by a Runner that started with the switch on. */
export const RUNNER_NETWORK_DEFAULT_FEATURE = 'process.run.network_default.v1';
export const RUNNER_MCP_LOCAL_CHANNEL_FEATURE = 'mcp_local_channel';

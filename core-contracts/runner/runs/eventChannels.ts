/** What the main process tells the window of the Runner. Nothing comes back on these. */
export const LOCAL_RUNNER_EVENT_CHANNELS = {
  status: 'localRunner:status',
  /** The bound folders, after every refresh of them. */
  bindings: 'localRunner:bindings',
  /** Something of a folder is to be read again. */
  changes: 'localRunner:changes',
  /** A request of an older Runner to leave the sandbox; null when one was settled. */
  approvalRequested: 'localRunner:approvalRequested',
  /** A question to the person; null when one was settled. */
  approvalRequest: 'localRunner:approvalRequest',
  agent: 'localRunner:agent',
  previewState: 'localRunner:previewState',
  openFile: 'localRunner:openFile',
  processOutput: 'localRunner:processOutput',
  openLink: 'localRunner:openLink',
  activity: 'localRunner:activity',
  mcpServerSnapshot: 'localRunner:mcpServerSnapshot',
} as const;

/** What of a folder to read again. */
export type RecoverabilityHint = 'command_facts' | 'held_deletions' | 'proposals' | 'outputs' | 'file_batches';
export interface LocalRunnerChangesHint {
  rootId: string;
  runId: string | null;
  source: string;
  recoverability?: RecoverabilityHint;
}

/** Shows a file of a bound folder beside the chat. */
export interface LocalRunnerOpenFileRequest {
  rootId: string;
  projectId: string | null;
  path: string;
  line: number | null;
}

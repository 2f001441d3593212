/** What Core proposes to do after a finished piece of work. */
export const ASSISTANT_AGENT_NEXT_ACTION_KINDS = ['run_in_terminal', 'start_preview'] as const;
export const ASSISTANT_AGENT_START_PREVIEW_MODES = ['dev_server', 'static'] as const;
export const ASSISTANT_AGENT_NEXT_ACTION_BASES = [
  'run_started_preview',
  'run_used_preview_tools',
  'run_ran_project_commands',
  'run_changed_sources',
  'folder_runnable',
] as const;
export const ASSISTANT_AGENT_NEXT_ACTION_LIMITS = Object.freeze({
  actions: 4,
  commandChars: 300,
  cwdChars: 512,
  titleChars: 80,
  gaps: 8,
  gapChars: 300,
});

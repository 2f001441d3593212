/** The failures that Core names, and how it recovers from each. */
import { oneOf } from '../../../shared/reading/values.ts';

const ROWS = [
  [
    'incomplete_model_output',
    'Model returned prose, plan-only output, raw sandbox link, or claim of completion without required outputs.',
    'verifier',
    'retry_strict_model_output',
    2,
  ],
  [
    'missing_manifest',
    'Generated files exist but the artifact manifest is missing or stale.',
    'verifier',
    'repair_artifact_manifest',
    2,
  ],
  [
    'preview_failure',
    'Preview entrypoint failed to load; manifest may be valid but Surface preview is broken.',
    'verifier',
    'refresh_vesk_surface_preview',
    3,
  ],
  [
    'model_503',
    'Model gateway returned a temporary high-demand or capacity error.',
    'runtime',
    'retry_or_switch_model_after_503',
    3,
  ],
  [
    'tool_failure',
    'A bound tool invocation returned an error; consider switching engine or skipping the optional tool.',
    'runtime',
    'retry_tool_or_switch_engine',
    2,
  ],
  [
    'node_unavailable',
    'Selected node entered degraded/paused/removed state during execution.',
    'scheduler',
    'switch_unavailable_node',
    2,
  ],
  [
    'permission_required',
    'Permission Policy returned a blocker requiring user confirmation, pairing, or takeover.',
    'runtime',
    'ask_permission_decision',
    1,
  ],
  [
    'context_pollution',
    'Stale memory, old desktop blockers, unrelated artifact ids, or raw internal references entered the run context.',
    'verifier',
    'clear_polluted_context',
    1,
  ],
  [
    'split_large_task',
    'Task is too large to complete in one pass; split into child runs with explicit outputs.',
    'verifier',
    'split_into_child_runs',
    1,
  ],
  [
    'false_success_detected',
    'False-success detector matched a blocking signal (prose-only artifact, raw sandbox link, fake preview, etc.).',
    'verifier',
    'stop_false_success_and_recover',
    1,
  ],
  [
    'vesk_llm_below_quality_bar',
    "No promoted Vesk LLM variant meets the operation's quality bar. Escalate to a frontier model per contract 25.",
    'runtime',
    'escalate_to_frontier_model',
    1,
  ],
  [
    'ssh_session_lost',
    'SSH session disconnected mid-command, or tmux session is reachable but command context is lost.',
    'runtime',
    'ssh_reconnect_and_resume',
    3,
  ],
  [
    'resource_exhausted',
    'Disk full, OOM, or quota exhausted on the remote host during a long task. Cleanup then retry, or escalate.',
    'runtime',
    'cleanup_and_retry_or_escalate',
    2,
  ],
] as const;

export const TRIGGERS = Object.freeze(
  ROWS.map(([id, description, detectedBy, defaultRecoveryAction, maxAttemptsDefault]) =>
    Object.freeze({
      id,
      description,
      detectedBy,
      defaultRecoveryAction,
      maxAttemptsDefault,
      requiresUserInput: id === 'permission_required',
    }),
  ),
);

export const TriggerId = oneOf(ROWS.map(([id]) => id));
export const RecoveryActionId = oneOf(ROWS.map(([, , , action]) => action));

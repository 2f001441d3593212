/** What Core proposes to do after a finished piece of work, and what it could not verify of it. */
import {
  ASSISTANT_AGENT_NEXT_ACTION_BASES,
  ASSISTANT_AGENT_NEXT_ACTION_LIMITS,
  ASSISTANT_AGENT_START_PREVIEW_MODES,
} from '../../../core-contracts/run-step-facts/agent-task/agentNextActions.ts';
import {
  defaulted,
  ifReads,
  orNull,
  type Read,
  readable,
  record,
  to,
  variants,
  where,
} from '../../../shared/reading/read.ts';
import { cut, is, line, oneOf, text } from '../../../shared/reading/values.ts';

const limits = ASSISTANT_AGENT_NEXT_ACTION_LIMITS;

/** A folder below that of the task; the empty text is the task's folder itself. */
export function assistantAgentRelativePath(value: unknown): string | null {
  if (value === undefined || value === null || value === '' || value === '.') return '';
  if (typeof value !== 'string' || value.length > limits.cwdChars || /^[/~]|[\\\u0000-\u001f\u007f]/.test(value)) {
    return null;
  }
  const segments = value.replace(/\/+$/, '').split('/');
  return segments.some(segment => segment === '' || segment === '..') ? null : segments.join('/');
}

const command = line(limits.commandChars);
const cwd = to(text(limits.cwdChars, 0), value => assistantAgentRelativePath(value) ?? undefined);
const basis = ifReads(oneOf(ASSISTANT_AGENT_NEXT_ACTION_BASES));

const nextAction = variants('kind', {
  run_in_terminal: record({ kind: is('run_in_terminal'), command, cwd, basis }),
  start_preview: where(
    record({
      kind: is('start_preview'),
      mode: oneOf(ASSISTANT_AGENT_START_PREVIEW_MODES),
      command,
      cwd,
      title: defaulted<string | null>(text(limits.titleChars), () => null),
      basis,
    }),
    action => action.mode !== 'static' || assistantAgentRelativePath(action.command) !== null,
  ),
});
export type AssistantAgentNextAction = Read<typeof nextAction>;
export const readAssistantAgentNextAction = orNull(nextAction);

const nextActions = readable(nextAction, { keep: limits.actions, by: action => JSON.stringify(action) });
export const readAssistantAgentNextActions = (value: unknown): AssistantAgentNextAction[] => nextActions(value) ?? [];

export function readAssistantAgentVerificationGaps(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const gaps: string[] = [];
  for (const item of value) {
    if (gaps.length === limits.gaps) break;
    const gap = typeof item === 'string' ? item.replace(/\s+/g, ' ').trim() : '';
    if (gap) gaps.push(gap.length > limits.gapChars ? `${cut(gap, limits.gapChars - 1)}…` : gap);
  }
  return gaps;
}

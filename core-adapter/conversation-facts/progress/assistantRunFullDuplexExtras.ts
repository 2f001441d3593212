/** How the work of a subtask changed with what the user said while it ran. */
import {
  ASSISTANT_FULL_DUPLEX_LIMITS,
  SCOPE_CHANGE_ID,
} from '../../../core-contracts/conversation-facts/fullDuplex.ts';
import { type Read, readable, record, to, variants } from '../../../shared/reading/read.ts';
import { int, is, like, oneOf, time } from '../../../shared/reading/values.ts';
import { items, taskId, tolerant } from '../../fact-forms/forms.ts';
import { interjectionId } from './assistantRunFullDuplex.ts';

const changeId = like(SCOPE_CHANGE_ID);
const scopeEvents = readable(
  variants('kind', {
    scope_change: record({
      kind: is('scope_change'),
      createdAt: time,
      payload: record({
        changeId,
        interjectionIds: items(interjectionId, { keep: ASSISTANT_FULL_DUPLEX_LIMITS.scopeInterjections }),
      }),
    }),
    scope_ack: record({
      kind: is('scope_ack'),
      createdAt: time,
      payload: record({ changeId, outcome: oneOf(['applied', 'cannot']) }),
    }),
  }),
);

export interface AssistantSubtaskScopeRow {
  changeId: string;
  at: string;
  /** Passed on to the subtask, which then took it over or could not. */
  state: 'relayed' | 'adjusted' | 'cannot';
  /** What the user said that led to the change. */
  interjectionIds: string[];
}

export function readAssistantSubtaskScopeRows(events: unknown): AssistantSubtaskScopeRow[] {
  const rows = new Map<string, AssistantSubtaskScopeRow>();
  const outcomes = new Map<string, 'adjusted' | 'cannot'>();
  const inOrder = (scopeEvents(events) ?? []).sort((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt));
  for (const { kind, createdAt: at, payload } of inOrder) {
    const { changeId } = payload;
    if (kind === 'scope_change') {
      const { interjectionIds } = payload;
      if (!rows.has(changeId)) rows.set(changeId, { changeId, at, state: 'relayed', interjectionIds });
    } else if (!outcomes.has(changeId)) {
      outcomes.set(changeId, payload.outcome === 'applied' ? 'adjusted' : 'cannot');
    }
  }
  return [...rows.values()].map(row => ({ ...row, state: outcomes.get(row.changeId) ?? row.state }));
}

const detail = to(
  record({ ok: is(true), subtask: record({ taskId, revision: int(1) }), events: readAssistantSubtaskScopeRows }),
  ({ subtask, events }) => ({ ...subtask, scopeRows: events }),
);
export type AssistantSubtaskDetail = Read<typeof detail>;
/** Core's answer about one subtask. */
export const readAssistantSubtaskDetail = tolerant(detail);

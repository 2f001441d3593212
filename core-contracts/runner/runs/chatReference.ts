import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { runnerId } from '../forms.ts';

export interface ChatRef {
  parentRunId: string | null;
  conversationId: string | null;
}

/** To which chat a run belongs; an older Runner says nothing of it. */
export function chatRefOf(row: JsonRecord): ChatRef | Record<string, never> {
  const pick = (camel: string, snake: string) => {
    const value = own(row, camel);
    return value === undefined ? own(row, snake) : value;
  };
  const parentRunId = pick('parentRunId', 'parent_run_id');
  const conversationId = pick('conversationId', 'conversation_id');
  if (parentRunId === undefined && conversationId === undefined) return {};
  return { parentRunId: runnerId(parentRunId) ?? null, conversationId: runnerId(conversationId) ?? null };
}

/** The named agent that a request acts for. Without its header Core means the default agent. */

import { NAMED_AGENT_ID } from '../../core-contracts/conversation-facts/messages.ts';
import { NAMED_AGENT_HEADER } from '../../core-contracts/headers.ts';
import { isRecord, own } from '../../shared/reading/read.ts';

/** Anything but a well-formed id means the default agent. */
export function knowledgeVeskIdOf(options: unknown): string | null {
  const id = isRecord(options) ? own(options, 'veskId') : null;
  return typeof id === 'string' && NAMED_AGENT_ID.test(id) ? id : null;
}

export function knowledgeVeskHeaders(options: unknown): Record<string, string> {
  const id = knowledgeVeskIdOf(options);
  return id === null ? {} : { [NAMED_AGENT_HEADER]: id };
}

/**
 * A person's agents and what they wait for, as a page shows them.
 * All values here are assumed.
 */
import { NAMED_AGENT_ID } from '../../core-contracts/conversation-facts/messages.ts';
import { VESK_ACCENTS } from '../../core-contracts/knowledge/agentLooks.ts';
import { from, ifReads, or, orNull, type Read, readable, record, rows } from '../../shared/reading/read.ts';
import { bool, count, displayText, int, like, oneOf, text } from '../../shared/reading/values.ts';

const agent = record({
  id: from(['id', 'agentId'], like(NAMED_AGENT_ID)),
  name: displayText(200),
  title: ifReads(displayText(200)),
  addressAs: ifReads(text(200)),
  standingRules: ifReads(text(10_000)),
  /** Where the person talks to it. */
  conversationId: ifReads(from(['conversationId', 'mainConversationId'], text(512))),
  isDefault: or(bool, false),
  unread: or(count, 0),
  /** The last of what it has said. */
  latestSeq: ifReads(from(['latestSeq', 'lastSeq', 'throughSeq'], count)),
  accent: orNull(oneOf(VESK_ACCENTS)),
  revision: ifReads(int(0)),
});
export type NamedAgent = Read<typeof agent>;

export const readAgents = record({
  agents: from(['agents', 'items'], rows(agent, { by: one => one.id })),
});

const decision = record({
  id: from(['decisionId', 'id'], text(512)),
  question: from(['question', 'title', 'summary'], text()),
  revision: ifReads(int(0)),
  actions: or(readable(record({ action: text(64), label: displayText(200) })), []),
  /** Goes back with the answer: what the person has seen is what they decide about. */
  reviewDigest: ifReads(text(200)),
  /** What may go wrong. It has to be acknowledged. */
  risk: ifReads(from(['risk', 'riskSummary'], text())),
  /** Whether it can be answered in words, too. */
  takesText: or(from(['takesText', 'allowsText'], bool), false),
});
export type AgentDecision = Read<typeof decision>;
export const readDecisions = record({ decisions: from(['decisions', 'items'], rows(decision)) });

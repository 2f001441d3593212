/**
 * What Core remembers, and what it reads for the user, as lists for a page.
 * All values here are assumed.
 */
import {
  MEMORY_KINDS,
  MEMORY_SCOPES,
  MEMORY_SENSITIVITIES,
  MEMORY_STATUSES,
} from '../../core-contracts/knowledge/memory.ts';
import { from, ifReads, or, type Read, readable, record, rows } from '../../shared/reading/read.ts';
import { count, int, oneOf, text, uuid } from '../../shared/reading/values.ts';

const memory = record({
  id: from(['id', 'memoryId'], uuid),
  content: text(),
  kind: or(oneOf(MEMORY_KINDS), 'fact' as const),
  status: or(oneOf(MEMORY_STATUSES), 'active' as const),
  /** Where it holds. */
  scope: or(oneOf(MEMORY_SCOPES), 'user' as const),
  sensitivity: or(oneOf(MEMORY_SENSITIVITIES), 'general' as const),
  /** Names what a correction was written for. */
  revision: ifReads(int(1)),
  /** Where it was said. */
  conversationId: ifReads(text(512)),
  createdAt: ifReads(text(40)),
});
export type Memory = Read<typeof memory>;

export const readMemories = record({
  memories: from(['memories', 'items'], rows(memory, { by: one => one.id })),
  total: ifReads(count),
});

const source = record({
  id: from(['sourceId', 'id'], text(512)),
  title: from(['title', 'label', 'fileName'], text()),
  kind: or(text(64), 'text'),
  /** Where a page of the web lies. */
  url: ifReads(text(2_048)),
  state: from(['state', 'status'], or(text(64), 'ready')),
  /** Where it holds. */
  scope: or(oneOf(MEMORY_SCOPES), 'user' as const),
  /** The first piece of its text. */
  chunkId: ifReads(text(200)),
});
export type KnowledgeSource = Read<typeof source>;

export const readSources = record({
  sources: from(['sources', 'items'], rows(source, { by: one => one.id })),
});

/** What an answer drew on, as far as it is still there. */
export const readGrounding = record({
  memories: or(readable(memory, { by: one => one.id }), []),
  chunks: or(readable(record({ title: from(['title', 'sourceTitle', 'label'], text()) })), []),
});

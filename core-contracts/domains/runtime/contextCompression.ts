/** How Core kept a request within the model's context: what it summed up, and what it could still spend. */
import {
  amountOf,
  compact,
  filledRecord,
  firstGiven,
  firstUsable,
  type Member,
  recordOf,
  words,
} from '../../../shared/reading/loose.ts';
import { members, metadata, raw } from '../../../shared/reading/members.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { liveTruth } from '../../truths.ts';

/** The older spelling comes first here. */
const blockOf = firstGiven(['context_compression', 'contextCompression'], recordOf);

const source = firstUsable('contextSummarySource', words);
const bridgeCompacted = firstUsable('bridgeCompactedForLatency', liveTruth);
const summaryUsed = firstUsable('contextSummaryUsed', liveTruth);
const newTokensCap = amountOf('maxNewTokensCap');
const rawTokens = amountOf('rawTokens');
const usedTokens = amountOf('usedTokens');
const smoothTokens = amountOf('smoothTokens');

const inBlock =
  <T>(of: Member<T>): Member<T> =>
  record =>
    of(blockOf(record)) ?? of(record);
const inRecord =
  <T>(of: Member<T>): Member<T> =>
  record =>
    of(record) ?? of(blockOf(record));

interface CompressionFacts {
  contextSummary?: string | undefined;
  compressedContext?: string | undefined;
  conversationSummary?: string | undefined;
  sessionSummary?: string | undefined;
  contextSummarySource?: string | undefined;
  bridgeCompactedForLatency?: boolean | undefined;
  contextSummaryUsed?: boolean | undefined;
  maxNewTokensCap?: number | undefined;
  rawTokens?: number | undefined;
  usedTokens?: number | undefined;
  smoothTokens?: number | undefined;
}

function wireForm(it: CompressionFacts) {
  const counts = { raw_tokens: it.rawTokens, used_tokens: it.usedTokens, smooth_tokens: it.smoothTokens };
  return compact({
    context_summary: it.contextSummary,
    compressed_context: it.compressedContext,
    conversation_summary: it.conversationSummary,
    session_summary: it.sessionSummary,
    context_compression: compact({
      bridge_compacted_for_latency: it.bridgeCompactedForLatency,
      context_summary_used: it.contextSummaryUsed,
      context_summary_source: it.contextSummarySource,
      max_new_tokens_cap: it.maxNewTokensCap,
      ...counts,
    }),
    ...counts,
  });
}

export const normalizeContextCompressionMetadata = filledRecord(
  members(
    {
      summary: 'summary',
      contextSummary: 'contextSummary',
      compressedContext: 'compressedContext',
      conversationSummary: 'conversationSummary',
      sessionSummary: 'sessionSummary',
      contextSummarySource: inBlock(source),
      bridgeCompactedForLatency: inBlock(bridgeCompacted),
      contextSummaryUsed: inBlock(summaryUsed),
      maxNewTokensCap: inBlock(newTokensCap),
      rawTokens: inRecord(rawTokens),
      usedTokens: inRecord(usedTokens),
      smoothTokens: inRecord(smoothTokens),
      metadata,
      raw,
    },
    (it, record) => ({
      summary: it.summary ?? it.contextSummary ?? it.compressedContext ?? it.conversationSummary ?? it.sessionSummary,
      contextCompression: compact({
        bridgeCompactedForLatency: it.bridgeCompactedForLatency,
        contextSummaryUsed: it.contextSummaryUsed,
        contextSummarySource: it.contextSummarySource,
        maxNewTokensCap: it.maxNewTokensCap,
        raw: blockOf(record),
      }),
      legacy: wireForm(it),
    }),
  ),
);
export type ContextCompressionMetadata = NonNullable<ReturnType<typeof normalizeContextCompressionMetadata>>;

/** The same facts as older services spell them. */
export const serializeContextCompressionMetadata = (metadata: CompressionFacts | null | undefined) =>
  metadata ? wireForm(metadata) : undefined;

const compressionOf = firstGiven([
  'compression',
  'contextCompression',
  'context_compression_metadata',
  'contextCompressionMetadata',
]);

export const normalizeContextBudgetEnvelope = filledRecord(
  members(
    {
      budgetId: 'budgetId id',
      rawTokens,
      usedTokens,
      smoothTokens,
      maxContextTokens: amountOf('maxContextTokens contextWindow'),
      maxNewTokens: amountOf('maxNewTokens'),
      maxNewTokensCap: newTokensCap,
      reservedOutputTokens: amountOf('reservedOutputTokens'),
      remainingTokens: amountOf('remainingTokens'),
      toolResultBudgetChars: amountOf('toolResultBudgetChars toolBudgetChars'),
      toolResultsMaxChars: amountOf('toolResultsMaxChars'),
      overBudget: firstUsable('overBudget', liveTruth),
      compression: (record: JsonRecord) => normalizeContextCompressionMetadata(compressionOf(record) ?? record),
      metadata,
      raw,
    },
    ({ compression, ...it }) => ({
      rawTokens: it.rawTokens ?? compression?.rawTokens,
      usedTokens: it.usedTokens ?? compression?.usedTokens,
      smoothTokens: it.smoothTokens ?? compression?.smoothTokens,
      maxNewTokensCap: it.maxNewTokensCap ?? compression?.maxNewTokensCap,
    }),
  ),
);

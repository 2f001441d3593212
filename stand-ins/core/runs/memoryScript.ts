/** An answer that draws on what Core remembers, looks something up, and leaves a new memory to confirm. */
import { ASSISTANT_CONTEXT_CATEGORIES } from '../../../core-contracts/conversation-facts/contextBudget.ts';
import {
  ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID,
  ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID,
  ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID,
  ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_STEP_ID,
  ASSISTANT_RUN_WEB_SEARCH_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { opening, reply, type Script, step, type Turn } from './script.ts';

const observed = (stepId: string, facts: JsonRecord) =>
  step(stepId, 'context', 'completed', { order: 0, eventSeq: 0, attemptGeneration: 1, ...facts });
const caller = { modelProfileId: 'general', provider: 'vesk_core' };

const memoryId = (turn: Turn, name: string) =>
  turn.id('memory', name).replace(/^memory_(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');

const USED: Partial<Record<(typeof ASSISTANT_CONTEXT_CATEGORIES)[number], number>> = {
  system: 2_400,
  tools: 3_100,
  memory: 180,
  knowledge: 420,
  message: 60,
};
const usedInputTokens = Object.values(USED).reduce((sum, tokens) => sum + tokens, 0);

const row = (key: string, tokens: number, layer: string) => ({ key, tokens, layer, cache: 'cached' });
/** The same tokens, as a newer Core tells them. */
const breakdown = {
  version: 2,
  surface: 'chat',
  tokensSource: 'estimate',
  rows: [
    row('system', 1_900, 'static'),
    row('instructions', 500, 'account'),
    row('tools', 2_000, 'static'),
    row('mcp_tools', 1_100, 'account'),
    row('memory', 180, 'account'),
    row('knowledge', 420, 'turn'),
    row('messages', 60, 'turn'),
  ],
  deferred: [{ key: 'mcp_tools', tokens: 900, items: 1 }],
  autocompactBufferTokens: 20_000,
  budget: { nonMessageCapTokens: 60_000, nonMessageTokens: 6_100, over: false, overRows: [] },
  lists: {
    mcpTools: [
      { name: 'calendar.find_events', tokens: 1_100, deferred: false },
      { name: 'calendar.add_event', tokens: 900, deferred: true },
    ],
    memoryFiles: [{ name: 'travel.md', tokens: 180, deferred: false }],
  },
  cacheReceipt: null,
};

export const memory: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const known = { memoryId: memoryId(turn, 'known'), kind: 'preference', scope: 'user' };
  yield* opening(turn);
  yield observed(ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID, {
    ...caller,
    publicTitle: 'Context assembled',
    publicDetail: 'VeskBrell assembled the model context within its budget.',
    safeCode: 'context_assembled',
    budget: {
      version: 1,
      estimator: 'utf8_json_bytes_v1',
      callPhase: 'workflow',
      model: turn.model,
      contextWindowTokens: 200_000,
      outputReserveTokens: 16_000,
      safetyMarginTokens: 4_000,
      inputBudgetTokens: 180_000,
      usedInputTokens,
      categories: ASSISTANT_CONTEXT_CATEGORIES.map(category => {
        const usedTokens = USED[category] ?? 0;
        return { category, capTokens: null, usedTokens, items: usedTokens > 0 ? 1 : 0 };
      }),
      compaction: null,
      compactionCount: 0,
      trimmed: [{ category: 'knowledge', reason: 'over_cap', items: 3, tokens: 5_200 }],
      effortTier: 'standard',
      reasoningEffort: 'low',
      breakdown,
    },
  });
  yield observed(ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID, {
    ...caller,
    publicTitle: 'Memory and sources',
    publicDetail: 'VeskBrell recalled memories and retrieved knowledge for this answer.',
    safeCode: 'context_grounding',
    memory: { recallEnabled: true, used: [{ ...known, channel: 'hybrid', score: 0.82 }], saved: [] },
    retrieval: {
      mode: 'keyword',
      fallbackReason: 'embedding_unavailable',
      citations: [
        {
          citationId: turn.id('citation'),
          sourceId: turn.id('knowledge_source'),
          chunkId: turn.id('chunk'),
          ordinal: 0,
          channel: 'keyword',
          score: 7.4,
        },
      ],
    },
  });
  yield observed(ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID, { count: 1, skillIds: ['travel-plans'] });

  const search = {
    toolCallId: turn.id('chat_tool_call'),
    publicTitle: say('Searched the web', '搜索网页'),
    target: { kind: 'search', label: say('night trains to Vienna', '去维也纳的夜车') },
  };
  yield step(ASSISTANT_RUN_WEB_SEARCH_STEP_ID, 'tool', 'started', search);
  yield { pauseMs: 800 };
  const items = [{ index: 1, url: 'https://example.com/', title: 'Example Domain' }];
  yield step(ASSISTANT_RUN_WEB_SEARCH_STEP_ID, 'tool', 'completed', {
    ...search,
    resultCode: 'ok',
    durationMs: 800,
    sources: { items, searchRequests: 1 },
  });
  yield* reply(
    say(
      'You like to travel **by night**: take the train at 21:40, and you are there for breakfast.',
      '你喜欢**夜里**赶路：坐 21:40 的火车，到了正好吃早饭。',
    ),
  );
  yield step(ASSISTANT_RUN_MODEL_CALL_STEP_ID, 'chat_answer', 'completed', {
    call: {
      callId: turn.id('chat_model_call'),
      provider: 'vesk_core',
      model: turn.model,
      outcome: 'completed',
      inputTokens: usedInputTokens,
      outputTokens: 40,
      usageKnown: true,
      durationMs: 1_900,
      providerAttempts: 1,
    },
  });
  yield observed(ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID, {
    publicTitle: 'Memory proposal',
    publicDetail: 'VeskBrell recorded a long-term memory proposal from this turn.',
    safeCode: 'memory_proposal',
    outcome: 'pending_confirmation',
    memoryId: memoryId(turn, 'new'),
    memoryStatus: 'pending_confirmation',
    kind: 'fact',
    scope: 'user',
    source: 'user_stated',
    reason: 'stable_fact',
    directive: false,
    conversationId: turn.conversationId,
    messageId: turn.messageId,
  });
};

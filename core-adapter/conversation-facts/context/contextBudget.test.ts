import assert from 'node:assert/strict';
import { test } from 'node:test';
import { contextBudget, contextCompaction } from '../testing/contextBudget.ts';
import { isAssistantContextBudget, isCompaction } from './contextBudget.ts';

test('a budget holds when its sums do', () => {
  const summed = contextBudget({ compaction: 100 });
  const budgets: [object, boolean][] = [
    [contextBudget(), true],
    [{ ...contextBudget(), breakdown: null, effortTier: 7 }, true],
    [{ ...contextBudget(), contextWindowTokens: 999 }, false],
    [{ ...contextBudget(), usedInputTokens: 499 }, false],
    [{ ...contextBudget(), inputBudgetTokens: 499 }, false],
    [{ ...contextBudget(), categories: contextBudget().categories.toReversed() }, false],
    [{ ...contextBudget(), categories: contextBudget().categories.slice(1) }, false],
    [{ ...contextBudget(), trimmed: [{ category: 'history', reason: 'over_cap', items: 0, tokens: 0 }] }, false],
    [{ ...contextBudget(), weather: 'fine' }, false],
    // A summary takes room, and what takes that room is a summary.
    [{ ...contextBudget(), compaction: contextCompaction, compactionCount: 3 }, false],
    [summed, false],
    [{ ...summed, compaction: contextCompaction, compactionCount: 2 }, false],
    [{ ...summed, compaction: contextCompaction, compactionCount: 3 }, true],
  ];
  for (const [budget, holds] of budgets) assert.equal(isAssistantContextBudget(budget), holds, JSON.stringify(budget));

  const [first, ...others] = contextBudget().categories;
  for (const [capTokens, holds] of [
    [null, true],
    [500, true],
    [499, false],
  ] as const) {
    assert.equal(
      isAssistantContextBudget({ ...contextBudget(), categories: [{ ...first, capTokens }, ...others] }),
      holds,
      JSON.stringify(capTokens),
    );
  }
});

test('a compaction ends where it began, or later', () => {
  assert.equal(isCompaction(contextCompaction), true);
  for (const more of [{ fromSeq: 11 }, { method: 'magic' }, { created: 1 }, { more: 1 }]) {
    assert.equal(isCompaction({ ...contextCompaction, ...more }), false, JSON.stringify(more));
  }
});

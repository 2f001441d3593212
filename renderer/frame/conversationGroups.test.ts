import assert from 'node:assert/strict';
import test from 'node:test';
import { madeUpConversation } from '../testing/madeUp.ts';
import { groupConversations, titleMatches } from './conversationGroups.ts';

const at = (...parts: [number, number, number, number?, number?]) => new Date(...parts).getTime();

test('conversations stand under their day, the pinned ones first', () => {
  const now = at(2026, 2, 30, 0, 30);
  const list = [
    ['a', at(2026, 2, 30, 0, 5)],
    ['b', at(2026, 2, 29, 23, 59)],
    ['c', at(2026, 2, 29, 0, 0)],
    ['d', at(2026, 2, 23, 0, 0)],
    ['e', at(2026, 2, 22, 23, 0)],
    ['f', at(2026, 1, 3)],
    ['g', at(2025, 10, 3)],
  ].map(([id, updatedAt]) => madeUpConversation(id as string, { updatedAt: updatedAt as number }));
  list.push(madeUpConversation('p', { updatedAt: 0, pinned: true }));
  assert.deepEqual(
    groupConversations(list, now).map(({ key, items }) => `${key}: ${items.map(({ id }) => id).join()}`),
    ['pinned: p', 'today: a', 'yesterday: b,c', 'week: d', 'month: e', '2026-02: f', '2025-11: g'],
  );
  assert.deepEqual(groupConversations([], now), []);
});

test('a search finds titles as people type them', () => {
  const cases: [title: string, query: string, found: boolean][] = [
    ['Café in Zürich', 'cafe zur', true],
    ['搬家清单', '清单', true],
    ['Taxes 2026', '2026 taxes', true],
    ['Taxes 2026', 'taxes 2025', false],
  ];
  for (const [title, query, found] of cases) assert.equal(titleMatches(title, query), found, query);
});

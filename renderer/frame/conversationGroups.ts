import type { Conversation } from '../state/conversations.ts';

/** `2026-03` for what is older than a month. */
export type GroupKey = 'pinned' | 'today' | 'yesterday' | 'week' | 'month' | `${number}-${string}`;

export interface ConversationGroup {
  key: GroupKey;
  items: Conversation[];
}

function groupOf({ pinned, updatedAt }: Conversation, now: number): GroupKey {
  if (pinned) return 'pinned';
  const today = new Date(now);
  // By the calendar: days are not all 24 hours long.
  const startOf = (daysAgo: number) =>
    new Date(today.getFullYear(), today.getMonth(), today.getDate() - daysAgo).getTime();
  if (updatedAt >= startOf(0)) return 'today';
  if (updatedAt >= startOf(1)) return 'yesterday';
  if (updatedAt >= startOf(7)) return 'week';
  if (updatedAt >= startOf(30)) return 'month';
  const day = new Date(updatedAt);
  return `${day.getFullYear()}-${String(day.getMonth() + 1).padStart(2, '0')}`;
}

/** In the order of the list, with what is pinned first. */
export function groupConversations(list: readonly Conversation[], now: number): ConversationGroup[] {
  const groups = new Map<GroupKey, Conversation[]>([['pinned', []]]);
  for (const one of list) {
    const key = groupOf(one, now);
    const items = groups.get(key);
    if (items) items.push(one);
    else groups.set(key, [one]);
  }
  return [...groups].filter(([, items]) => items.length > 0).map(([key, items]) => ({ key, items }));
}

/** Whether every word of the query is in the title. */
export function titleMatches(title: string, query: string): boolean {
  const plain = (text: string) => text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase();
  const within = plain(title);
  return plain(query)
    .split(/\s+/)
    .every(word => within.includes(word));
}

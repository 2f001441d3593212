import type { Draft } from '../../window-contract/requests/chat.ts';
import type { FakeAnswers } from './fakeApi.ts';

/** Keeps drafts as the main process does. */
export function fakeDrafts(...left: Draft[]): FakeAnswers {
  const kept = new Map<string, Draft[]>([['lena', left]]);
  return {
    'chat:drafts': account => kept.get(account) ?? [],
    'chat:keepDraft': (account, draft) =>
      void kept.set(account, [...(kept.get(account) ?? []).filter(one => one.sessionId !== draft.sessionId), draft]),
  };
}

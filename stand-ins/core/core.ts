import type { Clock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { openAccounts } from './accounts.ts';
import { openConversations } from './conversations.ts';
import { openRecords } from './records.ts';

/** What the areas of the local Core share. */
export type Core = ReturnType<typeof openCore>;

export function openCore({ folder, clock, log }: { folder?: string | undefined; clock: Clock; log: Log }) {
  const records = openRecords(folder);
  const accounts = openAccounts({ records, clock });
  const conversations = openConversations({ records, clock, makeUp: () => ({ messages: [], runs: {} }) });
  return { clock, log, records, accounts, conversations };
}

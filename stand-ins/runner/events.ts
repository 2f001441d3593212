/** Sends the rows of the ledger: what a consumer has not seen, then what happens. */
import {
  RUNNER_EVENT_NOTIFICATION,
  RUNNER_EVENTS_CURSOR_MODE,
  RUNNER_EVENTS_CURSOR_UNKNOWN_CODE,
  RUNNER_EVENTS_REPLAYED_NOTIFICATION,
  type RunnerEventRow,
} from '../../core-contracts/runner/eventLedger.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import type { Ledger } from './ledger.ts';
import { type Connection, Refusal, type RunnerMethods } from './runner.ts';
import type { Switches } from './switches.ts';

export interface EventOptions {
  ledger: Ledger;
  /** Rows that still wait for the person. */
  carried(): readonly RunnerEventRow[];
  switches(): Switches;
}

export function createEvents({ ledger, carried, switches }: EventOptions) {
  const followers = new Set<Connection>();
  const sendRow = (to: Connection, row: RunnerEventRow) => to.notify(RUNNER_EVENT_NOTIFICATION, { ...row });

  /** Where the replay begins. */
  function startOf({ consumer, fromCursor, ledgerId }: JsonRecord): number {
    const unknown = (reason: string) => new Refusal(RUNNER_EVENTS_CURSOR_UNKNOWN_CODE, { reason });
    if (ledgerId !== undefined && ledgerId !== ledger.ledgerId) throw unknown('ledger_changed');
    if (fromCursor === undefined) return ledger.cursor(String(consumer));
    if (!Number.isSafeInteger(fromCursor) || Number(fromCursor) < 0) throw unknown('invalid');
    if (Number(fromCursor) > ledger.headSeq()) throw unknown('beyond_head');
    return Number(fromCursor);
  }

  const methods: RunnerMethods = {
    'events.subscribe'(params, { connection, afterwards }) {
      const older = switches().older === true;
      const fromCursor = older ? 0 : startOf(params);
      const [ledgerId, headSeq, missed] = [ledger.ledgerId, ledger.headSeq(), ledger.after(fromCursor)];
      afterwards(() => {
        const open = older ? [] : carried().filter(row => row.sequence <= fromCursor);
        for (const row of [...open, ...missed]) sendRow(connection, row);
        followers.add(connection);
        if (older) return;
        const told = { ledgerId, fromCursor, headSeq, carried: open.length, replayed: missed.length };
        connection.notify(RUNNER_EVENTS_REPLAYED_NOTIFICATION, told);
      });
      return older ? {} : { mode: RUNNER_EVENTS_CURSOR_MODE, cursor: { ledgerId, fromCursor, headSeq } };
    },
    'events.ack'({ consumer, cursor }) {
      if (switches().older) throw new Refusal('method_not_found');
      ledger.acknowledge(String(consumer), Number(cursor));
      return { cursor };
    },
    'events.list'({ afterSeq, limit }) {
      return { rows: ledger.after(Number(afterSeq ?? 0)).slice(0, Number(limit ?? 1_000)) };
    },
  };

  return {
    methods,
    send(row: RunnerEventRow) {
      for (const follower of followers) sendRow(follower, row);
    },
    forget: (connection: Connection) => void followers.delete(connection),
  };
}

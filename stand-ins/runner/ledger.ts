/** The rows of this data folder, one JSON text a line, and how far each consumer has read them. */
import { randomBytes, randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { RunnerEventRow } from '../../core-contracts/runner/eventLedger.ts';
import { parsedJson } from '../../shared/json.ts';
import type { ReportedRow } from './runner.ts';

export function openLedger(dataFolder: string) {
  const file = join(dataFolder, 'ledger.jsonl');
  const head = join(dataFolder, 'ledger.json');
  const stored = existsSync(head)
    ? (parsedJson(readFileSync(head, 'utf8')) as { ledgerId: string; cursors: Record<string, number> } | undefined)
    : undefined;
  const state = stored ?? { ledgerId: `runner_ledger_${randomBytes(16).toString('hex')}`, cursors: {} };
  const save = () => writeFileSync(head, JSON.stringify(state), { mode: 0o600 });
  if (!stored) {
    writeFileSync(file, '', { mode: 0o600 });
    save();
  }
  const rows = readFileSync(file, 'utf8')
    .split('\n')
    .map(line => parsedJson(line) as RunnerEventRow | undefined)
    .filter(row => row !== undefined);

  return {
    ledgerId: state.ledgerId,
    headSeq: () => rows.at(-1)?.sequence ?? 0,
    after: (sequence: number) => rows.filter(row => row.sequence > sequence),
    add({ kind, payload, runId = null, commandId = null }: ReportedRow): RunnerEventRow {
      const row: RunnerEventRow = {
        sequence: (rows.at(-1)?.sequence ?? 0) + 1,
        eventId: `runner_event_${randomUUID().replaceAll('-', '')}`,
        kind,
        occurredAt: new Date().toISOString(),
        runId,
        commandId,
        payload,
      };
      rows.push(row);
      appendFileSync(file, `${JSON.stringify(row)}\n`);
      return row;
    },
    cursor: (consumer: string) => state.cursors[consumer] ?? 0,
    acknowledge(consumer: string, cursor: number) {
      state.cursors[consumer] = cursor;
      save();
    },
  };
}

export type Ledger = ReturnType<typeof openLedger>;

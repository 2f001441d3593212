/** Changes of files as the Runner's ledger tells them: one in a row, or a list of them. */
import { isLocalRootId, isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import { type FsChangedChange, readFsChangedChange } from '../../../core-contracts/runner/runs/agentRunFacts.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';

export interface LocalFileChangeEvent {
  rootId: string;
  runId: string | null;
  /** Made through the Runner, or seen by it. */
  source: 'broker' | 'external_watch';
  changes: (FsChangedChange & { path: string })[];
  /** Changes whose paths may not leave the Runner. */
  unnamed: number;
}

const isNamed = (change: FsChangedChange | null): change is FsChangedChange & { path: string } =>
  change !== null && change.path !== null;

export function localFileChangeEvent(row: unknown): LocalFileChangeEvent | null {
  const payload = isRecord(row) ? own(row, 'payload') : undefined;
  if (!isRecord(row) || !isRecord(payload)) return null;
  const rootId = own(payload, 'rootId');
  if (!isLocalRootId(rootId)) return null;
  const given = own(row, 'runId');
  const runId = isOpaqueRunnerId(given) ? given : null;
  if (own(row, 'kind') === 'file.changed') {
    const change = readFsChangedChange(payload);
    return isNamed(change) ? { rootId, runId, source: 'broker', changes: [change], unnamed: 0 } : null;
  }
  if (own(payload, 'type') !== 'fs.changed') return null;
  const listed = own(payload, 'changes');
  const changes = (Array.isArray(listed) ? listed : []).map(readFsChangedChange);
  return {
    rootId,
    runId,
    source: own(payload, 'source') === 'external_watch' ? 'external_watch' : 'broker',
    changes: changes.filter(isNamed),
    unnamed: changes.filter(change => change !== null && change.path === null).length,
  };
}

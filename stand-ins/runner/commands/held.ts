/** What a command did that does not simply stand: it waits here for the person. */
import type { FileBatchOperation } from '../../../core-contracts/runner/files/fileBatch.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner } from '../runner.ts';

export interface HeldDeletions {
  batchId: string;
  rootId: string;
  runId: string;
  paths: string[];
  listDigest: string;
  createdAt: string;
  /** Of each file when it was held. */
  revisions: Record<string, string>;
}
export interface Proposal {
  proposalId: string;
  rootId: string;
  runId: string;
  path: string;
  rule: string;
  createdAt: string;
  /** The contents before and after, by their digests. */
  before: string | null;
  after: string | null;
}
export interface FileBatch {
  batchId: string;
  rootId: string;
  runId: string;
  state: 'pending' | 'confirmed' | 'discarded' | 'expired';
  /** The task of the host whose step it came from. It ends with that. */
  ownerRunId: string | null;
  items: (Pick<FileBatchOperation, 'op' | 'path'> & { before: string | null; after: string | null })[];
  listDigest: string;
  bindingDigest: string;
  createdAt: string;
}
export interface OutputFolder {
  rootId: string;
  path: string;
  source: string;
  createdAt: string;
}

interface Held {
  deletions: HeldDeletions[];
  proposals: Proposal[];
  batches: FileBatch[];
  outputs: OutputFolder[];
  originals: Omit<OutputFolder, 'source'>[];
}

export type HeldWork = ReturnType<typeof openHeld>;
const opened = new WeakMap<Runner, HeldWork>();
export function heldWorkOf(runner: Runner): HeldWork {
  const held = opened.get(runner) ?? openHeld(runner);
  opened.set(runner, held);
  return held;
}

function openHeld(runner: Runner) {
  const kept = runner.kept<Held>('held', { deletions: [], proposals: [], batches: [], outputs: [], originals: [] });
  return {
    get: <Key extends keyof Held>(key: Key): Held[Key] => kept.get()[key],
    set: <Key extends keyof Held>(key: Key, items: Held[Key]) => kept.set({ ...kept.get(), [key]: items }),
    find<Key extends 'deletions' | 'proposals' | 'batches'>(key: Key, id: unknown, code: string): Held[Key][number] {
      const ids = (item: Held[Key][number]) => ('proposalId' in item ? item.proposalId : item.batchId);
      const found = (kept.get()[key] as Held[Key][number][]).find(item => ids(item) === id);
      if (!found) throw new Refusal(code);
      return found;
    },
  };
}

export const newId = (prefix: string): string => `${prefix}_${hex(16)}`;

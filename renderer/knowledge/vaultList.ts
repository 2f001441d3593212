/** The folders of notes that are connected here, and what VeskBrell does with them now. */
import type { WindowApi } from '../../window-contract/api.ts';
import type { VaultAnswer, VaultListEntry, VaultSyncUpdate } from '../../window-contract/requests/vault.ts';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

/** What was read or written while the window was open. */
export interface VaultStep {
  id: number;
  at: number;
  kind: string;
  /** Of notes that were read. */
  paths: readonly string[];
  failureCode: string | null;
}
export interface VaultList {
  /** Null until it was read. */
  list: readonly VaultListEntry[] | null;
  /** They were disconnected, but the service may still keep their notes. */
  unconfirmed: readonly VaultListEntry[];
  refusal: Refusal | null;
  working: ReadonlySet<string>;
  /** The newest first, by the source. */
  steps: ReadonlyMap<string, readonly VaultStep[]>;
  /** How many notes there are, as far as Core has told. */
  notes: ReadonlyMap<string, number>;
}
const KEPT_STEPS = 50;

/** A vault's answer as all others are: its result, or a refusal. */
export async function vaultResult<Result>(request: Promise<VaultAnswer<Result>>): Promise<Result | Refusal> {
  const answer = await ask(request);
  return isRefusal(answer) ? answer : (answer as { result: Result }).result;
}

export interface VaultListOptions {
  api: Pick<WindowApi, 'knowledgeVault'>;
  /** It is connected no more. */
  gone(sourceId: string): void;
}

export function createVaultList({ api: { knowledgeVault }, gone }: VaultListOptions) {
  const store = createStore<VaultList>({
    list: null,
    unconfirmed: [],
    refusal: null,
    working: new Set(),
    steps: new Map(),
    notes: new Map(),
  });
  let turn = 0;
  let count = 0;

  async function load(): Promise<void> {
    const mine = ++turn;
    const answer = await vaultResult(knowledgeVault.list());
    if (mine !== turn) return;
    if (isRefusal(answer)) return store.set(held => ({ ...held, refusal: answer }));
    const list = answer.filter(({ revokedAt }) => revokedAt === null);
    const unconfirmed = answer.filter(one => one.isUnconfirmed);
    store.set(held => ({ ...held, list, unconfirmed, refusal: null }));
  }

  function hear(update: VaultSyncUpdate): void {
    const { sourceId, phase } = update;
    if (phase === 'revoked') gone(sourceId);
    if (phase === 'task_started' || phase === 'task_succeeded' || phase === 'task_failed') {
      store.set(held => {
        const working = new Set(held.working);
        if (phase === 'task_started') return { ...held, working: working.add(sourceId) };
        working.delete(sourceId);
        const summary = phase === 'task_succeeded' ? update.summary : {};
        const failureCode = phase === 'task_failed' ? update.failureCode : null;
        const paths = (phase === 'task_succeeded' && update.paths) || [];
        const step = { id: ++count, at: Date.now(), kind: update.kind, paths, failureCode };
        const steps = new Map(held.steps).set(
          sourceId,
          [step, ...(held.steps.get(sourceId) ?? [])].slice(0, KEPT_STEPS),
        );
        const { notes } = summary; // assumed
        const isCount = update.kind === 'vault.enumerate' && typeof notes === 'number';
        return { ...held, working, steps, notes: isCount ? new Map(held.notes).set(sourceId, notes) : held.notes };
      });
    }
    if (phase !== 'task_started' && phase !== 'auto_sync_requested') void load();
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load,
    start: (): (() => void) => knowledgeVault.onUpdate(hear),
  };
}

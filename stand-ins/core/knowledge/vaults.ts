/** Folders of notes that a computer reads for this Core, and writes to. */
import { createHash } from 'node:crypto';
import { VAULT_LIMITS, vaultDeviceRoutes, vaultUserRoutes } from '../../../core-contracts/knowledge/vault.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { nodeIdOf } from '../runner/agentRuns.ts';
import { restOf } from '../runs/script.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

interface VaultWrite {
  writeId: string;
  path: string;
  at: string;
  outcome: 'waiting' | 'written' | 'conflict' | 'failed';
  /** Of the note before; null when there was none. */
  before: string | null;
  after: string;
  /** Of the write that this one takes back. */
  reverts?: string;
  reverted?: boolean;
}
export interface Vault {
  sourceId: string;
  userId: string;
  deviceId: string;
  rootHash: string;
  label: string;
  revoked: boolean;
  /** Their texts by their paths. */
  notes: Record<string, { hash: string; content: string }>;
  writeBack: { enabled: boolean; memoryMirror: boolean };
  writes: VaultWrite[];
}
interface Task {
  taskId: string;
  kind: 'vault.enumerate' | 'vault.read_batch' | 'vault.write' | 'vault.revert';
  sourceId: string;
  deviceId: string;
  arguments: JsonRecord;
  generation: number;
  lease: { leaseId: string; leaseToken: string; until: number } | null;
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const isWrite = ({ kind }: Task) => kind === 'vault.write' || kind === 'vault.revert';

export type Vaults = ReturnType<typeof openVaults>;

export function openVaults({ records, clock }: { records: Records; clock: Clock }) {
  const shelf = records.listed<Vault>('vaults');
  const tasks = new Map<string, Task>();

  function queue({ sourceId, deviceId, rootHash }: Vault, kind: Task['kind'], args: JsonRecord) {
    const taskId = hex('vault_task');
    const more = { arguments: { sourceId, rootHash, ...args }, generation: 1, lease: null };
    tasks.set(taskId, { taskId, kind, sourceId, deviceId, ...more });
  }
  const list = (vault: Vault) => {
    const waits = [...tasks.values()].some(one => one.sourceId === vault.sourceId && one.kind === 'vault.enumerate');
    if (waits) return false;
    const { fileBytes, manifestEntries } = VAULT_LIMITS;
    queue(vault, 'vault.enumerate', { limits: { fileBytes, manifestEntries } });
    return true;
  };
  function write(vault: Vault, path: string, after: string | null, kind: Task['kind'], reverts?: string) {
    const held = vault.notes[path];
    const one: VaultWrite = {
      writeId: hex('vault_write'),
      path,
      at: iso(clock.now()),
      outcome: 'waiting',
      before: held?.content ?? null,
      after: after ?? '',
      ...(reverts && { reverts }),
    };
    shelf.put(vault.sourceId, { ...vault, writes: [one, ...vault.writes] });
    const hashes = { expectedHash: held?.hash ?? null, contentHash: after === null ? null : sha256(after) };
    const item = { writeId: one.writeId, path, mode: after === null ? 'remove' : 'write', ...hashes };
    queue(vault, kind, { writes: [{ ...item, ...(after !== null && { content: after }) }] });
    return one;
  }

  return {
    tasks,
    queue,
    list,
    write,
    get: (sourceId: string) => shelf.get(sourceId),
    put: (vault: Vault) => shelf.put(vault.sourceId, vault),
    of: (userId: string) => shelf.all().filter(one => one.userId === userId && !one.revoked),
    all: () => shelf.all(),
  };
}

/** Writes the rest of the message down in the person's notes, where they allow that. */
export function writeNote({ vaults }: Core, { userText }: { userText: string }, userId: string): void {
  const vault = vaults.of(userId).find(one => one.writeBack.enabled);
  const words = restOf(userText) || 'Buy flour';
  if (vault)
    vaults.write(
      vault,
      `VeskBrell/${words
        .replace(/[^\p{L}\p{N} ]/gu, '')
        .slice(0, 40)
        .trim()}.md`,
      `${words}\n`,
      'vault.write',
    );
}

const READ_AT_ONCE = 64;

export function vaultHandlers({ accounts, clock, devices, vaults }: Core) {
  const { tasks } = vaults;

  function claim(deviceId: string, wanted: (task: Task) => boolean) {
    const now = clock.now();
    const task = [...tasks.values()].find(
      one => one.deviceId === deviceId && wanted(one) && (one.lease === null || one.lease.until < now),
    );
    if (!task) return ok({ work: null });
    if (task.lease) task.generation++;
    const { taskId, kind, sourceId, generation } = task;
    const lease = { leaseId: hex('vault_lease'), leaseToken: hex('lease') };
    task.lease = { ...lease, until: now + VAULT_LIMITS.leaseSeconds * 1_000 };
    const both = { taskId, generation, fence: generation };
    const work = {
      task: { ...both, kind, nodeId: nodeIdOf(deviceId), sourceId },
      lease: { ...both, ...lease },
      arguments: task.arguments,
    };
    return ok({ work });
  }
  /** The task of a receipt that comes from who holds it. */
  function held(taskId: string, proof: unknown): { task: Task; vault: Vault } | null {
    const task = tasks.get(taskId);
    const vault = task && vaults.get(task.sourceId);
    const { leaseId, generation } = (proof ?? {}) as JsonRecord;
    return task && vault && task.lease?.leaseId === leaseId && task.generation === generation ? { task, vault } : null;
  }
  const stale = () => refuse(409, 'vault_lease_stale', 'Another lease holds this task.');

  function changeOutcome(vault: Vault, results: readonly JsonRecord[]): Vault {
    const byId = new Map(results.map(one => [one['writeId'], one['outcome'] as VaultWrite['outcome']]));
    const notes = { ...vault.notes };
    const writes = vault.writes.map(one => ({ ...one, outcome: byId.get(one.writeId) ?? one.outcome }));
    for (const one of writes) {
      if (byId.get(one.writeId) !== 'written') continue;
      if (one.after === '') delete notes[one.path];
      else notes[one.path] = { hash: sha256(one.after), content: one.after };
      const taken = writes.find(({ writeId }) => writeId === one.reverts);
      if (taken) taken.reverted = true;
    }
    return { ...vault, notes, writes };
  }

  return [
    ...serve(vaultDeviceRoutes, devices.signed, {
      connect({ account: { userId }, body, device: { deviceId } }) {
        const { rootHash, label } = body as { rootHash: string; label: string };
        const known = vaults.all().find(one => one.userId === userId && one.rootHash === rootHash);
        const vault = {
          sourceId: hex('knowledge_source'),
          userId,
          deviceId,
          rootHash,
          notes: {},
          writes: [],
          writeBack: { enabled: false, memoryMirror: false },
          ...known,
          label,
          revoked: false,
        };
        vaults.put(vault);
        const created = vaults.list(vault);
        const { sourceId } = vault;
        return ok({ source: { sourceId }, vault: { deviceNodeId: nodeIdOf(deviceId) }, sync: { created } });
      },
      sync({ values }) {
        const vault = vaults.get(values.vaultSourceId);
        return vault ? ok({ created: vaults.list(vault) }) : notFound('vault');
      },
      revoke({ values }) {
        const vault = vaults.get(values.vaultSourceId);
        if (!vault) return notFound('vault');
        vaults.put({ ...vault, revoked: true, notes: {} });
        for (const one of [...tasks.values()]) if (one.sourceId === vault.sourceId) tasks.delete(one.taskId);
        return ok();
      },
      claim: ({ device }) => claim(device.deviceId, one => !isWrite(one)),
      writeClaim: ({ device }) => claim(device.deviceId, isWrite),
      heartbeat: ({ body, values }) => (held(values.vaultTaskId, body) ? ok() : stale()),
      writeHeartbeat: ({ body, values }) => (held(values.vaultTaskId, body) ? ok() : stale()),
      enumerate({ body, values }) {
        const found = held(values.vaultTaskId, body['lease']);
        if (!found) return stale();
        const { task, vault } = found;
        const manifest = body['manifest'] as { path: string; contentHash: string }[];
        const kept = manifest.flatMap(({ path, contentHash }) =>
          vault.notes[path]?.hash === contentHash ? [[path, vault.notes[path]] as const] : [],
        );
        vaults.put({ ...vault, notes: Object.fromEntries(kept) });
        const fresh = manifest.filter(({ path, contentHash }) => vault.notes[path]?.hash !== contentHash);
        for (let at = 0; at < fresh.length; at += READ_AT_ONCE) {
          const files = fresh.slice(at, at + READ_AT_ONCE).map(({ path }) => ({ path }));
          vaults.queue(vault, 'vault.read_batch', { files });
        }
        tasks.delete(task.taskId);
        return ok({ summary: { notes: manifest.length, changed: fresh.length } });
      },
      readBatch({ body, values }) {
        const found = held(values.vaultTaskId, body['lease']);
        if (!found) return stale();
        const files = body['files'] as { path: string; contentHash: string; content: string }[];
        const read = files.map(one => [one.path, { hash: one.contentHash, content: one.content }] as const);
        vaults.put({ ...found.vault, notes: { ...found.vault.notes, ...Object.fromEntries(read) } });
        tasks.delete(found.task.taskId);
        return ok({ summary: { read: files.length } });
      },
      fail({ body, values }) {
        if (!held(values.vaultTaskId, body['lease'])) return stale();
        tasks.delete(values.vaultTaskId);
        return ok();
      },
      writeComplete({ body, values }) {
        const found = held(values.vaultTaskId, body['lease']);
        if (!found) return stale();
        vaults.put(changeOutcome(found.vault, body['results'] as JsonRecord[]));
        tasks.delete(found.task.taskId);
        return ok();
      },
      writeFail({ body, values }) {
        const found = held(values.vaultTaskId, body['lease']);
        if (!found) return stale();
        const writes = found.task.arguments['writes'] as JsonRecord[];
        vaults.put(
          changeOutcome(
            found.vault,
            writes.map(({ writeId }) => ({ writeId, outcome: 'failed' })),
          ),
        );
        tasks.delete(found.task.taskId);
        return ok();
      },
    }),
    ...serve(vaultUserRoutes, accounts.signedIn, {
      writeBack({ account, body, method, values }) {
        const vault = vaults.of(account.userId).find(one => one.sourceId === values.vaultSourceId);
        if (!vault) return notFound('vault');
        if (method === 'PUT') {
          const enabled = body['enabled'] === true;
          const memoryMirror = enabled && Boolean(body['memoryMirror'] ?? vault.writeBack.memoryMirror);
          vaults.put({ ...vault, writeBack: { enabled, memoryMirror } });
        }
        const { writeBack, writes } = vaults.get(vault.sourceId)!;
        const told = writes.map(({ writeId, path, at, outcome, reverted, reverts }) => {
          return { writeId, path, at, outcome, revertible: outcome === 'written' && !reverted && !reverts };
        });
        return ok({ writeBack, writes: told });
      },
      revert({ account, values }) {
        const all = vaults.of(account.userId);
        const vault = all.find(one => one.writes.some(({ writeId }) => writeId === values.vaultWriteId));
        const done = vault?.writes.find(one => one.writeId === values.vaultWriteId);
        if (!vault || !done) return notFound('vault_write');
        // What was changed since is the person's own: it stays.
        const since = { ...vault.notes, [done.path]: { hash: sha256(done.after), content: done.after } };
        vaults.write({ ...vault, notes: since }, done.path, done.before, 'vault.revert', done.writeId);
        return ok();
      },
    }),
  ];
}

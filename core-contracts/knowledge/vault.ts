/**
 * A folder of notes that Core reads through this computer, and writes to where the user lets it.
 * `VAULT_LEASE_ID`, the name `vault.write` and the reading of `writeBack` are assumed.
 */
import { hexId } from '../ids.ts';
import { routes } from '../routes.ts';

export const VAULT_LIMITS = {
  /** The largest note that is read or written. */
  fileBytes: 1024 * 1024,
  /** Of one answer with the texts of notes. */
  requestBytes: 8 * 1024 * 1024,
  pathBytes: 1_024,
  pathDepth: 32,
  /** How many notes are looked at for one answer. */
  batchFiles: 64,
  manifestEntries: 20_000,
  tasksPerPoll: 4,
  /** No further task is claimed so long after a poll began. */
  pollBudgetMs: 20_000,
  leaseSeconds: 120,
  heartbeatMs: 20_000,
  rateLimitFloorMs: 30_000,
  rateLimitMaxMs: 900_000,
  idleClaimMaxMs: 300_000,
  autoSyncDelayMs: 2_000,
  autoSyncBusyRetries: 5,
} as const;
export const VAULT_WRITES_PER_TASK = 50;

export const VAULT_SOURCE_ID = hexId('knowledge_source');
export const VAULT_TASK_ID = hexId('vault_task');
export const VAULT_LEASE_ID = hexId('vault_lease');
export const VAULT_WRITE_ID = hexId('vault_write');

export const VAULT_READ_TASK_KINDS = ['vault.enumerate', 'vault.read_batch'] as const;
export const VAULT_WRITE_TASK_KINDS = ['vault.write', 'vault.revert'] as const;

const VAULT = '/v2/device-nodes/desktop/vault';

/** Signed with the device key. */
export const vaultDeviceRoutes = routes('gateway', {
  connect: { methods: ['POST'], path: `${VAULT}/connect` },
  revoke: { methods: ['POST'], path: `${VAULT}/sources/:vaultSourceId/revoke` },
  sync: { methods: ['POST'], path: `${VAULT}/sources/:vaultSourceId/sync` },
  claim: { methods: ['POST'], path: `${VAULT}/claim` },
  heartbeat: { methods: ['POST'], path: `${VAULT}/tasks/:vaultTaskId/heartbeat` },
  enumerate: { methods: ['POST'], path: `${VAULT}/tasks/:vaultTaskId/enumerate` },
  readBatch: { methods: ['POST'], path: `${VAULT}/tasks/:vaultTaskId/read-batch` },
  fail: { methods: ['POST'], path: `${VAULT}/tasks/:vaultTaskId/fail` },
  writeClaim: { methods: ['POST'], path: `${VAULT}/writes/claim` },
  writeHeartbeat: { methods: ['POST'], path: `${VAULT}/writes/tasks/:vaultTaskId/heartbeat` },
  writeComplete: { methods: ['POST'], path: `${VAULT}/writes/tasks/:vaultTaskId/complete` },
  writeFail: { methods: ['POST'], path: `${VAULT}/writes/tasks/:vaultTaskId/fail` },
});

/** Asked with the user's token. */
export const vaultUserRoutes = routes('gateway', {
  writeBack: { methods: ['GET', 'PUT'], path: '/v1/knowledge/vaults/:vaultSourceId/write-back' },
  revert: { methods: ['POST'], path: '/v1/knowledge/vault-writes/:vaultWriteId/revert' },
});

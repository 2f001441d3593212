import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Log, silentLog } from '../../shared/log.ts';
import { adminHandlers } from './admin.ts';
import { approvalHandlers } from './approvals.ts';
import { artifactHandlers } from './artifacts.ts';
import { attachmentHandlers } from './attachments.ts';
import { billingHandlers, type PaymentHosts } from './billing.ts';
import { conversationHandlers } from './conversationRoutes.ts';
import { openCore } from './core.ts';
import { deviceQueueHandlers } from './deviceQueue.ts';
import { deviceHandlers } from './deviceRoutes.ts';
import { deviceTaskHandlers } from './deviceTasks.ts';
import { settlePeople } from './madeUp.ts';
import { modelHandlers } from './models.ts';
import { profileHandlers } from './profile.ts';
import { reportHandlers } from './reports.ts';
import { runHandlers } from './runs/runHandlers.ts';
import { searchHandlers } from './search.ts';
import { startServer } from './server.ts';
import { signInHandlers } from './signIn.ts';
import { statusLineHandlers } from './statusLine.ts';
import { usageHandlers } from './usage.ts';

export interface LocalCoreOptions {
  /** Where it keeps what it knows between starts; in memory without it. */
  folder?: string;
  ports?: { bff?: number; gateway?: number };
  clock?: Clock;
  log?: Log;
  /** Without them nothing can be bought. */
  payment?: PaymentHosts;
  /** What it answers to whoever asks which one it is. */
  instance?: string;
}

export type LocalCore = Awaited<ReturnType<typeof createLocalCore>>;

/** Plays Core, the BFF and the gateway, on two ports of this computer. */
export async function createLocalCore(options: LocalCoreOptions = {}) {
  const { folder, ports, clock = systemClock, log = silentLog, payment = null, instance = '' } = options;
  const core = openCore({ folder, clock, log, payment, instance });
  const people = settlePeople(core);
  // A second start finds this Core by its address and the people in its folder.
  core.records.flush();
  const areas = [
    signInHandlers,
    profileHandlers,
    usageHandlers,
    billingHandlers,
    modelHandlers,
    reportHandlers,
    adminHandlers,
    deviceHandlers,
    deviceTaskHandlers,
    deviceQueueHandlers,
    approvalHandlers,
    conversationHandlers,
    artifactHandlers,
    attachmentHandlers,
    runHandlers,
    statusLineHandlers,
    searchHandlers,
  ];
  const server = await startServer({
    served: areas.flatMap(area => area(core)),
    ports: { bff: ports?.bff ?? 0, gateway: ports?.gateway ?? 0 },
    clock,
    log,
  });
  const { accounts, admin, approvals, approvalKeys, conversations, deviceQueue, devices, deviceTasks, runs } = core;
  return {
    ...server,
    /** The accounts that it came with, and how to sign in as them. */
    people,
    accounts,
    admin,
    approvals,
    approvalKeys,
    conversations,
    deviceQueue,
    devices,
    deviceTasks,
    runs,
    /** Ends the session of a token; whoever presents it again is told this code. */
    revoke(token: string, code?: string) {
      const session = accounts.byToken(token);
      if (!session) throw new Error('No session has this token.');
      accounts.endSession(session, code);
    },
    async close() {
      runs.close();
      await server.close();
      core.records.flush();
    },
  };
}

import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Log, silentLog } from '../../shared/log.ts';
import { conversationHandlers } from './conversationRoutes.ts';
import { openCore } from './core.ts';
import { startServer } from './server.ts';
import { signInHandlers } from './signIn.ts';

export interface LocalCoreOptions {
  /** Where it keeps what it knows between starts; in memory without it. */
  folder?: string;
  ports?: { bff?: number; gateway?: number };
  clock?: Clock;
  log?: Log;
}

export type LocalCore = Awaited<ReturnType<typeof createLocalCore>>;

/** Plays Core, the BFF and the gateway, on two ports of this computer. */
export async function createLocalCore(options: LocalCoreOptions = {}) {
  const { folder, ports, clock = systemClock, log = silentLog } = options;
  const core = openCore({ folder, clock, log });
  const served = [signInHandlers(core), conversationHandlers(core)].flat();
  const server = await startServer({
    served,
    ports: { bff: ports?.bff ?? 0, gateway: ports?.gateway ?? 0 },
    clock,
    log,
  });
  return {
    ...server,
    accounts: core.accounts,
    conversations: core.conversations,
    async close() {
      await server.close();
      core.records.flush();
    },
  };
}

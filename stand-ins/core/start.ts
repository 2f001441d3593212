// node stand-ins/core/start.ts [FOLDER]   runs the local Core until it is stopped
import { createHash } from 'node:crypto';
import { createServer } from 'node:net';
import { resolve } from 'node:path';
import { hubRoutes } from '../../core-contracts/hub/routes.ts';
import { every, pause, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { createLocalCore, type LocalCore, type LocalCoreOptions } from './localCore.ts';
import { type People, readPeople } from './madeUp.ts';
import { openRecords } from './server/records.ts';

/** The same at each start: what the application remembers, it remembers for an address. */
const PORTS = { bff: 38_790, gateway: 38_791 };

export interface StartedCore {
  bffUrl: string;
  gatewayUrl: string;
  people: People;
  /** What to tell whoever started it. */
  welcome: string;
  close(): Promise<void>;
}

export interface StartOptions extends Pick<LocalCoreOptions, 'connectorSite'> {
  folder?: string;
  log?: Log;
  ports?: typeof PORTS;
}

/** Starts the local Core that keeps its records in a folder, or finds the one that already runs for it. */
export async function startLocalCore({
  ports = PORTS,
  log,
  connectorSite,
  ...of
}: StartOptions = {}): Promise<StartedCore> {
  const folder = resolve(of.folder ?? resolve(import.meta.dirname, '../../.local/core'));
  const instance = createHash('sha256').update(folder).digest('hex');
  const running = { bffUrl: `http://127.0.0.1:${ports.bff}`, gatewayUrl: `http://127.0.0.1:${ports.gateway}` };
  const open = (at?: typeof PORTS) =>
    createLocalCore({
      folder,
      instance,
      ...(at && { ports: at }),
      ...(log && { log }),
      ...(connectorSite && { connectorSite }),
    });
  const areFree = async () => (await isFree(ports.bff)) && (await isFree(ports.gateway));

  if ((await instanceAt(running.gatewayUrl)) === instance) {
    const people = readPeople(openRecords(folder))!;
    const close = succeed(areFree, () => open(ports));
    return { ...running, people, welcome: welcome(running, people), close };
  }
  const core = await open((await areFree()) ? ports : undefined);
  const { bffUrl, gatewayUrl, people } = core;
  return { bffUrl, gatewayUrl, people, welcome: welcome(core, people), close: core.close };
}

const LOOK_EVERY_MS = 1_000;
const LAST_WRITES_MS = 300;

/** Whoever started the one that runs may end first: then this process carries on in its place. */
function succeed(areFree: () => Promise<boolean>, open: () => Promise<LocalCore>): () => Promise<void> {
  let opened: Promise<LocalCore | null> | null = null;
  const stop = every(systemClock, LOOK_EVERY_MS, async () => {
    if (opened || !(await areFree())) return;
    await pause(systemClock, LAST_WRITES_MS);
    // Another one may be faster.
    opened ??= open().catch(() => (opened = null));
  });
  return async () => {
    stop();
    await (await opened)?.close();
  };
}

const welcome = (at: { bffUrl: string; gatewayUrl: string }, { user, admin }: People) =>
  [
    `The local Core answers at ${at.gatewayUrl}, its BFF at ${at.bffUrl}.`,
    `  Sign in as      ${user.email}  ${user.password}`,
    `  Administrator   ${admin.email}  ${admin.password}`,
    '  New account     ask for a sign-up code in the application: it is printed here.',
    '  Answers         write /help in a chat to see what it can play.',
  ].join('\n');

async function instanceAt(gatewayUrl: string): Promise<unknown> {
  try {
    const answer = await fetch(gatewayUrl + hubRoutes.health.path(), { signal: AbortSignal.timeout(1_000) });
    return ((await answer.json()) as Record<string, unknown>)['instance'];
  } catch {
    return null;
  }
}

const isFree = (port: number) =>
  new Promise<boolean>(resolve => {
    const probe = createServer()
      .once('error', () => resolve(false))
      .listen(port, '127.0.0.1', () => probe.close(() => resolve(true)));
  });

if (import.meta.main) {
  const print = (line: string) => console.log(line);
  const folder = process.argv[2];
  const log: Log = { debug() {}, info: print, warn: print, error: print };
  const core = await startLocalCore({ log, ...(folder ? { folder } : {}) });
  print(core.welcome);
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void core.close());
}

/** A real Runner process of our own in an empty folder, connected as the host connects. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createListeners } from '../../../shared/listeners.ts';
import { recordingLog } from '../../../shared/log.ts';
import { ASKED_FILE, type Switches, setSwitches } from '../../../stand-ins/runner/switches.ts';
import { RunnerEventIntake } from '../connection/eventIntake.ts';
import { greetRunner } from '../connection/hello.ts';
import { createLocalRunnerPairing } from '../connection/hostPairing.ts';
import { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import type { RunnerConnection, RunnerLink } from '../connection/runnerLink.ts';
import { verifySocketSecurity } from '../connection/socketSecurity.ts';

const ENTRY = resolve(import.meta.dirname, '../../../stand-ins/runner/main.ts');
const TIMEOUT_MS = 60_000;

export interface TestRunnerOptions {
  switches?: Switches;
  /** For requests without a time limit of their own. */
  requestTimeoutMs?: number;
  /** Answers the Runner's own requests. */
  onRequest?(method: string, params: unknown): Promise<unknown>;
}

export async function startTestRunner(
  t: { after(work: () => unknown): void },
  { switches, onRequest, requestTimeoutMs }: TestRunnerOptions = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'runner-'));
  const [dataFolder, socketPath] = [folder, join(folder, 's')];
  if (switches) setSwitches(dataFolder, switches);
  const log = recordingLog();
  const pairing = createLocalRunnerPairing({ userData: folder, isPackaged: false, env: {}, secureStorage: null, log });
  const spawnedInstanceId = pairing.newInstanceId();
  const args = [ENTRY, '--data-dir', dataFolder, '--socket', socketPath, '--host-key-stdin'];
  const child = spawn(process.execPath, args, { stdio: ['pipe', 'inherit', 'inherit'] });
  const ended = once(child, 'exit');
  child.stdin.end(
    `${JSON.stringify({ v: 1, instanceId: spawnedInstanceId, hostKey: pairing.deriveHostKey(spawnedInstanceId) })}\n`,
  );
  t.after(async () => {
    rpc?.close();
    child.kill('SIGKILL');
    await ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  const connected = createListeners<[RunnerConnection]>();
  const disconnected = createListeners<[string]>();
  const intake = new RunnerEventIntake({ log, refresh() {} });
  let current: RunnerConnection | null = null;
  let rpc: LocalRunnerRpcClient | null = null;
  const late = AbortSignal.timeout(TIMEOUT_MS);
  const connect = () =>
    LocalRunnerRpcClient.connect({
      socketPath,
      ...(onRequest && { onRequest }),
      ...(requestTimeoutMs && { requestTimeoutMs }),
      onNotification: (method, params) => void (current && intake.take(current, method, params)),
      onClose() {
        current = null;
        disconnected.tell('runner_disconnected');
      },
    });
  while (!rpc) {
    if (late.aborted || child.exitCode !== null) throw new Error('The Runner did not listen.');
    // The socket is there a moment before anybody listens on it.
    if (verifySocketSecurity(socketPath).secure) rpc = await connect().catch(() => null);
    if (!rpc) await new Promise(wait => setTimeout(wait, 20));
  }
  const greeting = await greetRunner(rpc, {
    spawned: true,
    installMode: 'dev',
    spawnedInstanceId,
    pairing,
    appVersion: '1.1.1',
    readToken: () => null,
    timeoutMs: TIMEOUT_MS,
  });
  if (!greeting.ok) throw new Error(`The Runner refused: ${greeting.detail}`);
  const connection: RunnerConnection = {
    rpc,
    hello: greeting.hello,
    unsupported: new Set<string>(),
    connectedAt: Date.now(),
  };
  current = connection;
  await rpc.request('identity.attachSigner', { deviceId: 'device_test' });
  await intake.subscribe(connection, TIMEOUT_MS);

  const link: RunnerLink = {
    current: () => current,
    onConnected: connected.add,
    onDisconnected: disconnected.add,
  };
  return {
    link,
    connection,
    /** Rows of the ledger: `intake.on({'approval.request': …})`. */
    intake,
    log,
    /** Of the Runner, with its journal and what its subjects keep. */
    dataFolder,
    /** Takes the place of the switches before. */
    set: (next: Switches) => setSwitches(dataFolder, next),
    /** Methods and parameters so far, with the switch `journal`. */
    asked(): [method: string, params: unknown][] {
      const file = join(dataFolder, ASKED_FILE);
      return existsSync(file)
        ? readFileSync(file, 'utf8')
            .trim()
            .split('\n')
            .map(line => JSON.parse(line))
        : [];
    },
    child,
    ended,
  };
}

/** What the Local Runner's long lines, its ledger and its files cost this process. */
import { EventEmitter } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { RunnerEventIntake } from '../../main/runner/connection/eventIntake.ts';
import { LocalRunnerRpcClient } from '../../main/runner/connection/rpcClient.ts';
import type { RunnerConnection } from '../../main/runner/connection/runnerLink.ts';
import {
  localRunnerRuntimePaths,
  localRunnerTreeDigest,
  sha256File,
  verifyLocalRunnerRuntime,
} from '../../main/runner/install/runtimeVerification.ts';
import { boundDesk } from '../../main/runner/testing/boundDesk.ts';
import { silentLog } from '../../shared/log.ts';
import { listFiles } from '../../stand-ins/runner/folders/folders.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const MIB = 1024 * 1024;
/** As much as a socket gives at once. */
const PIECE = 64 * 1024;
const ROUNDS = 9;
const WARM_UP = 3;

/** A client whose socket gives what it is told to. */
async function fedClient(onNotification: (method: string, params: unknown) => void = () => {}) {
  const socket = Object.assign(new EventEmitter(), { write: () => true, end() {}, destroy() {}, unref() {} });
  const connected = LocalRunnerRpcClient.connect({
    socketPath: '',
    createConnection: () => socket as unknown as Socket,
    onNotification,
  });
  socket.emit('connect');
  const client = await connected;
  const feed = (bytes: Buffer) => {
    for (let at = 0; at < bytes.length; at += PIECE) socket.emit('data', bytes.subarray(at, at + PIECE));
  };
  return { client, feed };
}

/** The files of a large folder, as the Runner lists them. */
function longAnswer(id: number): string {
  const entries: object[] = [];
  const entry = (at: number) => ({
    path: `src/模块/part-${at}/component.tsx`,
    size: at * 37,
    revision: 'f'.repeat(64),
  });
  const count = Math.floor((15.9 * MIB) / Buffer.byteLength(`${JSON.stringify(entry(100_000))},`));
  for (let at = 0; at < count; at++) entries.push(entry(at));
  return JSON.stringify({ jsonrpc: '2.0', id, result: { entries } });
}

/** Of long works the fastest round says what they cost: in the others this process waited for its turn, or for memory. */
const fastest = (times: readonly number[]) => Math.min(...times);

async function oneLine(): Promise<BenchResult> {
  const [parsings, readings]: [number[], number[]] = [[], []];
  const { client, feed } = await fedClient();
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const text = longAnswer(round + WARM_UP + 1);
    const bytes = Buffer.from(`${text}\n`);
    const answer = client.request('files.list');
    parsings.push(workTime(() => void JSON.parse(text)));
    readings.push(workTime(() => feed(bytes)));
    await answer;
  }
  const ratio = fastest(readings) / fastest(parsings);
  return { name: 'one line of 16 MiB, against parsing it once', ratio, aim: 3 };
}

async function ledger(): Promise<BenchResult> {
  const row = (sequence: number) => ({
    sequence,
    eventId: `runner_event_${sequence}`,
    kind: ['file.changed', 'agent.step.started'][sequence % 2],
    occurredAt: '2026-01-01T00:00:00.000Z',
    runId: `run_${sequence % 9}`,
    commandId: null,
    payload: { rootId: `local_root_${'a'.repeat(32)}`, path: `src/part-${sequence}.ts`, change: 'modified' },
  });
  const lines = Array.from({ length: 10_000 }, (_, at) =>
    JSON.stringify({ jsonrpc: '2.0', method: 'events.event', params: row(at + 1) }),
  );
  const bytes = Buffer.from(`${lines.join('\n')}\n`);
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    let taken = 0;
    const intake = new RunnerEventIntake({ log: silentLog, refresh() {} });
    intake.on({ 'agent.step.*': () => void taken++, 'file.changed': (_row, { refresh }) => refresh('bindings') });
    const { client, feed } = await fedClient((method, params) => void intake.take(connection, method, params));
    const connection = { rpc: client, connectedAt: 0 } as unknown as RunnerConnection;
    const subscribed = intake.subscribe(connection, 60_000);
    const cursor = { ledgerId: 'runner_ledger_0123abcd', fromCursor: 0, headSeq: 10_000 };
    feed(Buffer.from(`${JSON.stringify({ id: 1, result: { mode: 'cursor', cursor } })}\n`));
    await subscribed;
    const parsing = workTime(() => {
      for (const line of lines) JSON.parse(line);
    });
    const taking = workTime(() => feed(bytes));
    if (taken !== 5_000) throw new Error('A row was lost.');
    intake.detach();
    client.close();
    if (round >= 0) ratios.push(taking / parsing);
  }
  return { name: '10,000 rows of the ledger, against parsing them', ratio: median(ratios), aim: 3 };
}

/** The longest time for which nothing else ran. */
async function longestHold(work: Promise<unknown>): Promise<number> {
  let isDone = false;
  void work.finally(() => {
    isDone = true;
  });
  let longest = 0;
  for (let last = performance.now(); !isDone; ) {
    await new Promise<void>(next => setImmediate(next));
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  return longest;
}

async function verification(): Promise<BenchResult> {
  const resourcesPath = mkdtempSync(join(tmpdir(), 'runtime-'));
  try {
    const { node, runnerDir } = localRunnerRuntimePaths(resourcesPath);
    for (const folder of [dirname(node), runnerDir]) mkdirSync(folder, { recursive: true });
    writeFileSync(node, Buffer.alloc(100 * MIB, 'runtime'));
    writeFileSync(join(runnerDir, 'start.mjs'), 'x'.repeat(MIB));
    const runner = { treeDigest: await localRunnerTreeDigest(runnerDir), entry: 'start.mjs', hostKeyStdin: true };
    const facts = { version: '24', sha256: await sha256File(node), size: 100 * MIB };
    const manifestText = JSON.stringify({ v: 1, runner: { ...runner, version: '1' }, node: { x64: facts } });
    const holds: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const verified = verifyLocalRunnerRuntime({ resourcesPath, manifestText, arch: 'x64' });
      holds.push(await longestHold(verified));
      if (!(await verified).ok) throw new Error('The runtime was not recognised.');
    }
    return { name: 'longest hold while a runtime of 100 MB is verified, in 20 ms', ratio: fastest(holds) / 20, aim: 1 };
  } finally {
    rmSync(resourcesPath, { recursive: true, force: true });
  }
}

const FILES = 5_000;

/** With a Runner and Core of their own, from the person's choice until chats can work there. */
async function binding(): Promise<BenchResult> {
  const ends: (() => unknown)[] = [];
  try {
    const desk = await boundDesk({ after: (work: () => unknown) => ends.push(work) });
    const folder = join(desk.home, 'site');
    for (let at = 0; at < FILES; at++) {
      const part = join(folder, `part-${at % 100}`);
      if (at < 100) mkdirSync(part, { recursive: true });
      writeFileSync(join(part, `file-${at}.ts`), `export const a${at} = 1;\n`.repeat(200));
    }
    desk.person.picks = folder;
    const ratios: number[] = [];
    for (let round = -WARM_UP; round < ROUNDS; round++) {
      const listing = workTime(() => void listFiles(folder));
      const start = performance.now();
      const bound = await desk.handlers['localRunner:bindFolder'](null, {});
      if (round >= 0) ratios.push((performance.now() - start) / listing);
      if (!bound.ok || bound.value.binding.manifest?.fileCount !== FILES) throw new Error('The folder was not bound.');
      await desk.handlers['localRunner:revokeBinding'](null, bound.value.binding.rootId);
    }
    return { name: 'bind a folder of 5,000 files, against listing and hashing them', ratio: median(ratios), aim: 2 };
  } finally {
    for (const end of ends.toReversed()) await end();
  }
}

export const run = async (): Promise<BenchResult[]> => [
  await oneLine(),
  await ledger(),
  await verification(),
  await binding(),
];

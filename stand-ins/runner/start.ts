/** A small Local Runner of our own: a real process on a real socket, in the place of the one that ships with a release. */
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import type { RunnerEventRow } from '../../core-contracts/runner/eventLedger.ts';
import {
  LOCAL_RUNNER_CAPABILITY_ERROR_CODES,
  RUNNER_ALREADY_RUNNING,
  type RunnerKeyLine,
} from '../../core-contracts/runner/protocol.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { codeDigest } from './codeDigest.ts';
import { leaveDataFolder, takeDataFolder } from './dataFolder.ts';
import { createEvents } from './events.ts';
import { createHandshake } from './handshake.ts';
import { openLedger } from './ledger.ts';
import { createPeer } from './peer.ts';
import { hex } from './proofs.ts';
import { type Connection, Refusal, type Runner, type RunnerCall } from './runner.ts';
import { SUBJECTS } from './subjects.ts';
import { ASKED_FILE, readSwitches } from './switches.ts';
import { writeWhole } from './wholeFile.ts';

export interface RunnerStart {
  dataFolder: string;
  socketPath: string;
  /** Null when it was started without one: then no connection becomes the host's. */
  key: RunnerKeyLine | null;
}

/** For the work that is under way when it is told to end. */
const GRACE_MS = 2_000;
const OPEN_TO_OBSERVERS = new Set(['runner.health']);

/** Runs until it is told to end, and then ends the process. */
export function startRunner({ dataFolder, socketPath, key }: RunnerStart): void {
  const switches = () => readSwitches(dataFolder);
  const { exit, noSocket } = switches();
  if (exit && !exit.at) process.exit(exit.code);
  if (!takeDataFolder(dataFolder)) process.exit(RUNNER_ALREADY_RUNNING);
  // A socket is made with the mode that the mask leaves, and the host accepts none that others could open.
  process.umask(0o077);

  const ledger = openLedger(dataFolder);
  const connections = new Set<Connection>();
  const features: string[] = [];
  const endings: (() => unknown)[] = [];
  const carried: (() => readonly RunnerEventRow[])[] = [];
  const events = createEvents({ ledger, carried: () => carried.flatMap(open => open()), switches });
  const runner: Runner = {
    dataFolder,
    coreApprovalKey: key?.coreApprovalKey ?? null,
    switches,
    kept: (name, initial) => keptIn(join(dataFolder, `${name}.json`), initial),
    report(row) {
      const written = ledger.add(row);
      events.send(written);
      return written;
    },
    carry: open => void carried.push(open),
    async ask(method, params, timeoutMs) {
      const signer = [...connections].findLast(one => one.isSigner);
      if (!signer) throw new Refusal('host_not_attached');
      return signer.ask(method, params, timeoutMs);
    },
    announce: (...names) => void features.push(...names),
    beforeEnd: work => void endings.push(work),
  };
  const methods = { ...events.methods, ...Object.assign({}, ...SUBJECTS.map(subject => subject(runner))) };
  const { version } = JSON.parse(readFileSync(join(import.meta.dirname, 'package.json'), 'utf8'));
  const token = writeToken(join(dataFolder, 'run'));
  const handshake = createHandshake({ key, token, codeDigest: codeDigest(), version, features, switches });

  let isEnding = false;
  async function end() {
    if (isEnding) return;
    isEnding = true;
    setTimeout(leave, GRACE_MS);
    await Promise.allSettled(endings.map(work => work()));
    leave();
  }
  function leave() {
    rmSync(join(dataFolder, 'run'), { recursive: true, force: true });
    leaveDataFolder(dataFolder);
    rmSync(socketPath, { force: true });
    process.exit(0);
  }

  function accept(socket: Socket) {
    const { breakOff, ...peer } = createPeer(socket, {
      answer: (method, params, afterwards) => answer(method, params, { connection, afterwards }),
      isDeaf: () => switches().hangs === true,
      closed() {
        connections.delete(connection);
        events.forget(connection);
      },
    });
    const connection: Connection = { ...peer, capability: null, nativeConfirmationKey: null, isSigner: false };
    connections.add(connection);

    let slow: (() => void)[] = [];
    async function doneInSilence(work: () => unknown, how: 'cut' | 'late' | 'slow') {
      const answer = await work();
      if (how === 'cut') breakOff(0);
      return new Promise(resolve => void (how === 'slow' && slow.push(() => resolve(answer))));
    }

    function answer(method: string, params: JsonRecord, call: RunnerCall): unknown {
      const set = switches();
      for (const tell of slow) tell();
      slow = [];
      if (set.journal) noteAsked(dataFolder, method, params);
      if (set.exit?.at === method) process.exit(set.exit.code);
      if (set.breakOff?.method === method) breakOff(set.breakOff.bytes);
      if (set.breakOff?.method === method || set.stall?.includes(method)) return new Promise(() => {});
      const refused = set.refuse?.[method];
      if (refused) throw new Refusal(refused);

      if (method === 'runner.challenge') return handshake.challenge(connection);
      if (method === 'runner.hello') return handshake.hello(connection, params);
      if (!connection.capability) throw new Refusal('runner_unauthorized');
      if (connection.capability !== 'host' && !OPEN_TO_OBSERVERS.has(method)) {
        throw new Refusal(LOCAL_RUNNER_CAPABILITY_ERROR_CODES.required);
      }
      if (method === 'runner.shutdown') {
        call.afterwards(() => void end());
        return {};
      }
      const work = methods[method];
      if (!work) throw new Refusal('method_not_found');
      const lost = set.lose?.[method];
      return lost ? doneInSilence(() => work(params, call), lost) : work(params, call);
    }
  }

  process.on('SIGTERM', () => {
    if (!switches().ignoresSigterm) void end();
  });
  rmSync(socketPath, { force: true });
  if (noSocket) setInterval(() => {}, 1_000);
  else createServer(accept).listen(socketPath);
}

/** It makes a connection an observer, and nothing more. */
function writeToken(folder: string): string {
  const token = hex(24);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(join(folder, 'runner.token'), `${token}\n`, { mode: 0o600 });
  return token;
}

function keptIn<Value>(file: string, initial: Value) {
  let value = initial;
  try {
    value = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // Nothing is kept yet.
  }
  return {
    get: () => value,
    set(next: Value) {
      value = next;
      writeWhole(file, JSON.stringify(next, null, 2), { mode: 0o600 });
    },
  };
}

const noteAsked = (dataFolder: string, method: string, params: JsonRecord) =>
  appendFileSync(join(dataFolder, ASKED_FILE), `${JSON.stringify([method, params])}\n`, { mode: 0o600 });

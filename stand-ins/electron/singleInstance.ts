import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface SecondStart {
  argv: string[];
  workingDirectory: string;
  additionalData: unknown;
}

/** The longest path that a local socket may have on every system. */
const LONGEST_SOCKET_PATH = 100;

function socketPath(folder: string): string {
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const path = join(folder, 'SingletonSocket');
  return path.length <= LONGEST_SOCKET_PATH ? path : join(tmpdir(), `singleton-${name}`);
}

/**
 * Answers what gives the lock back, or null when another instance has it, which has then got our arguments. All of it
 * happens at once, as the platform's own call does.
 */
export function takeSingleInstanceLock(
  folder: string,
  ours: SecondStart,
  onSecondStart: (theirs: SecondStart) => void,
): (() => void) | null {
  const path = readySocketPath(folder);
  let server = listen(path, onSecondStart);
  if (!server) {
    if (handOver(path, ours)) return null;
    // Nobody listens there any more: the other instance was killed.
    rmSync(path, { force: true });
    server = listen(path, onSecondStart);
  }
  if (!server) return null;
  const held = server;
  return () => void held.close();
}

function readySocketPath(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return socketPath(folder);
}

/** Takes the lock only where nobody has it, nor has left anything of it, and tells nobody anything. */
export function listenForSecondStarts(folder: string, hear: (theirs: SecondStart) => void): (() => void) | null {
  const server = listen(readySocketPath(folder), hear);
  return server && (() => void server.close());
}

function listen(path: string, onSecondStart: (theirs: SecondStart) => void): Server | null {
  const server = createServer({ allowHalfOpen: true }, socket => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('error', () => {});
    socket.on('data', chunk => {
      text += chunk;
    });
    socket.on('end', () => {
      try {
        const theirs = JSON.parse(text) as SecondStart;
        socket.end('taken');
        onSecondStart(theirs);
      } catch {
        socket.destroy();
      }
    });
  });
  server.on('error', () => {});
  // The name is taken, or refused, before this call returns.
  server.listen(path);
  server.unref();
  return server.listening ? server : null;
}

const sender = `
  let answer = '';
  const socket = require('node:net').connect({ path: process.argv[1], allowHalfOpen: true }, () => {
    process.stdin.pipe(socket);
  });
  socket.on('error', () => process.exit(1));
  socket.on('data', chunk => (answer += chunk));
  socket.on('end', () => process.exit(answer === 'taken' ? 0 : 1));
`;

function handOver(path: string, ours: SecondStart): boolean {
  const options = { input: JSON.stringify(ours), timeout: 10_000, env: {} };
  return spawnSync(process.execPath, ['--eval', sender, path], options).status === 0;
}

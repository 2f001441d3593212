/** A connector that is a program of this computer: it runs for as long as somebody uses it, and takes along what it started. */
import { spawn } from 'node:child_process';
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ConnectorFailure } from './failure.ts';

export interface Launch {
  command: string;
  args: readonly string[];
  cwd: string;
  /** Its own settings, asked for once it can start. Of ours it gets no more than every program needs. */
  settings?(): Promise<Readonly<Record<string, string>>>;
  /** Hears its process, and gives what to call once it has ended. */
  onStarted?(pid: number): () => void;
}

/** To leave by itself, and then after a word. */
const LEAVES_WITHIN_MS = 500;
const running = new Set<() => Promise<void>>();

/** For who is about to leave itself. */
export const endPrograms = () => Promise.all([...running].map(end => end()));

/** A system that doesn't find one of the two doesn't tell which. */
function check({ command, cwd }: Launch): void {
  if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory()) throw new ConnectorFailure('failed', 'folder_missing');
  const places = command.includes('/')
    ? [resolve(cwd, command)]
    : (process.env['PATH'] ?? '').split(delimiter).map(folder => join(folder, command));
  if (!places.some(isExecutable)) throw new ConnectorFailure('failed', 'program_missing');
}

function isExecutable(place: string): boolean {
  try {
    accessSync(place, constants.X_OK);
    return statSync(place).isFile();
  } catch {
    return false;
  }
}

export async function programOf(launch: Launch): Promise<Transport> {
  check(launch);
  const { command, args, cwd, settings, onStarted } = launch;
  const own = await settings?.();
  const [{ ReadBuffer, serializeMessage }, { getDefaultEnvironment }] = await Promise.all([
    import('@modelcontextprotocol/sdk/shared/stdio.js'),
    import('@modelcontextprotocol/sdk/client/stdio.js'),
  ]);
  // Starters such as `npx` leave the real program behind when only they are ended: so all are one group.
  const child = spawn(command, args, {
    cwd,
    env: { ...getDefaultEnvironment(), ...own },
    detached: true,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const noteEnd = child.pid && onStarted?.(child.pid);
  if (noteEnd) child.once('exit', noteEnd);
  const gone = new Promise<void>(resolve => {
    child.once('exit', () => resolve()).once('error', () => resolve());
  });
  const signal = (name: NodeJS.Signals) => {
    try {
      if (child.pid) process.kill(-child.pid, name);
    } catch {
      // Nobody of them is left.
    }
  };
  const within = (ms: number) => Promise.race([gone, new Promise(resolve => setTimeout(resolve, ms).unref())]);
  const end = async () => {
    child.stdin.end();
    await within(LEAVES_WITHIN_MS);
    signal('SIGTERM');
    await within(LEAVES_WITHIN_MS);
    signal('SIGKILL');
    running.delete(end);
  };
  running.add(end);

  const said = new ReadBuffer();
  const transport: Transport & { protocolVersion?: string } = {
    setProtocolVersion(version) {
      transport.protocolVersion = version;
    },
    start: () =>
      new Promise((resolve, reject) => {
        child.once('spawn', resolve).once('error', reject);
        child.once('close', () => transport.onclose?.());
        // It may end while something is written to it.
        child.stdin.on('error', error => transport.onerror?.(error));
        child.stdout.on('data', (part: Buffer) => {
          said.append(part);
          for (;;) {
            try {
              const message = said.readMessage();
              if (!message) return;
              transport.onmessage?.(message);
            } catch (error) {
              // Some also print what is no message.
              transport.onerror?.(error as Error);
            }
          }
        });
      }),
    async send(message) {
      child.stdin.write(serializeMessage(message));
    },
    close: end,
  };
  return transport;
}

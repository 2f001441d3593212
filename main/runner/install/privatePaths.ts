/** The folder that the Runner works in and the socket that it listens on: nobody but this user gets near them. */
import { createHash } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { byteLength } from '../../../shared/reading/values.ts';

export const LOCAL_RUNNER_DIR_NAME = 'local-runner';
export const LOCAL_RUNNER_SOCKET_NAME = 'runner.sock';
/** The system cuts a longer address off without a word. */
export const UNIX_SOCKET_PATH_MAX_BYTES = process.platform === 'linux' ? 107 : 103;

export interface LocalRunnerPaths {
  dataDir: string;
  socketDir: string;
  socketPath: string;
  socketRelocated: boolean;
}

/** Makes what is missing. Throws an error with a code when a folder is not this user's own. */
export function prepareLocalRunnerPaths(
  userDataPath: string,
  { uid = process.getuid?.() ?? -1, temp = tmpdir() }: { uid?: number; temp?: string } = {},
): LocalRunnerPaths {
  const dataDir = join(userDataPath, LOCAL_RUNNER_DIR_NAME);
  makePrivate(dataDir, uid);
  const socketPath = join(dataDir, LOCAL_RUNNER_SOCKET_NAME);
  if (byteLength(socketPath) <= UNIX_SOCKET_PATH_MAX_BYTES) {
    return { dataDir, socketDir: dataDir, socketPath, socketRelocated: false };
  }
  const mark = createHash('sha256').update(userDataPath).digest('hex').slice(0, 10);
  const socketDir = join(temp, `vesk-lr-${uid >= 0 ? uid : 'u'}-${mark}`);
  makePrivate(socketDir, uid);
  return { dataDir, socketDir, socketPath: join(socketDir, LOCAL_RUNNER_SOCKET_NAME), socketRelocated: true };
}

function makePrivate(folder: string, uid: number) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const stats = lstatSync(folder);
  if (!stats.isDirectory()) throw refusal('runner_dir_invalid', 'Local Runner directory is not a directory.');
  if (uid >= 0 && stats.uid !== uid) {
    throw refusal('runner_dir_foreign_owner', 'Local Runner directory belongs to another user.');
  }
  chmodSync(folder, 0o700);
}

const refusal = (code: string, message: string) => Object.assign(new Error(message), { code });

import { lstatSync, type Stats } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';

export interface SocketVerdict {
  secure: boolean;
  reason: string | null;
}

export interface OwnedFiles {
  /** -1 where the system has no user ids: then nobody asks who owns what. */
  uid?: number;
  lstat?(path: string): Stats;
}

export const currentUid = (): number => process.getuid?.() ?? -1;

/** Whether this user alone can reach the socket. Nothing is ever said into one that others could open. */
export function verifySocketSecurity(
  socketPath: string,
  { uid = currentUid(), lstat = lstatSync }: OwnedFiles = {},
): SocketVerdict {
  const refused = (reason: string): SocketVerdict => ({ secure: false, reason });
  if (!isAbsolute(socketPath)) return refused('socket_path_not_absolute');
  const isForeign = (stats: Stats) => uid >= 0 && stats.uid !== uid;
  const isOpen = (stats: Stats) => (stats.mode & 0o077) !== 0;
  try {
    const folder = lstat(dirname(socketPath));
    if (!folder.isDirectory()) return refused('socket_dir_not_directory');
    if (isForeign(folder)) return refused('socket_dir_foreign_owner');
    if (isOpen(folder)) return refused('socket_dir_permissions_open');
    const socket = lstat(socketPath);
    if (!socket.isSocket()) return refused('socket_not_a_socket');
    if (isForeign(socket)) return refused('socket_foreign_owner');
    if (isOpen(socket)) return refused('socket_permissions_open');
    return { secure: true, reason: null };
  } catch (error) {
    return refused((error as NodeJS.ErrnoException).code === 'ENOENT' ? 'socket_missing' : 'socket_unreadable');
  }
}

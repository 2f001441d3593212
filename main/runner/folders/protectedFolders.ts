/** Folders in which nothing may ever work, whoever asks. The Runner has a stricter table of its own. */
import { isAbsolute, normalize, parse, sep } from 'node:path';

const OF_THE_HOME = ['.ssh', '.aws', '.gnupg', '.config', '.kube', '.docker', 'Library'];
const OF_THE_SYSTEM = [
  '/System',
  '/usr',
  '/bin',
  '/sbin',
  '/etc',
  '/private/etc',
  '/private/var/db',
  '/var/db',
  '/Library',
  '/Applications',
];

const trimmed = (path: string) => (path.length > 1 && path.endsWith(sep) ? path.slice(0, -1) : path);
/** Whether the path is the folder or lies below it, by whole names. */
export const isWithin = (folder: string, path: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

export function protectedBindingReason(path: string, home: string, userData: string): string | null {
  if (!isAbsolute(path)) return 'binding_path_not_absolute';
  const place = trimmed(normalize(path));
  if (place === parse(place).root) return 'binding_path_protected';
  const homeFolder = trimmed(normalize(home));
  if (place === homeFolder) return 'binding_path_home';
  const closed = [trimmed(normalize(userData)), ...OF_THE_HOME.map(name => homeFolder + sep + name), ...OF_THE_SYSTEM];
  return closed.some(folder => isWithin(folder, place)) ? 'binding_path_protected' : null;
}

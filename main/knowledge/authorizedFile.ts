import { isAbsolute, normalize } from 'node:path';
import { isInside } from '../shared/files/fileNames.ts';
import { realPathOf } from '../shared/files/realPath.ts';

export class FileAccessDeniedError extends Error {
  override name = 'FileAccessDeniedError';
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** Where a path really leads, when that lies in one of the folders. Nobody learns what exists outside of them. */
export function resolveAuthorizedFilePath(requested: unknown, roots: readonly string[]): string {
  const invalid = (message: string) => new FileAccessDeniedError('file_access_path_invalid', message);
  const path = typeof requested === 'string' && !requested.includes('\0') ? requested.trim() : '';
  if (path === '') throw invalid('A file path is required.');
  if (!isAbsolute(path)) throw invalid('An absolute file path is required.');
  if (path.split(/[/\\]+/).includes('..')) {
    throw new FileAccessDeniedError('file_access_path_traversal', 'File paths must not contain ".." segments.');
  }
  const outside = () =>
    new FileAccessDeniedError(
      'file_access_outside_allowed_roots',
      'This location is outside the folders VeskBrell is allowed to read.',
    );
  const named = roots.filter(isAbsolute).map(normalize);
  const realRoots = named.flatMap(root => realPathOf(root) ?? []);
  const wanted = normalize(path);
  if (realRoots.length === 0 || ![...named, ...realRoots].some(root => isInside(root, wanted))) throw outside();
  const found = realPathOf(wanted);
  if (found === null) throw new FileAccessDeniedError('file_access_not_found', 'The file was not found.');
  if (!realRoots.some(root => isInside(root, found))) throw outside();
  return found;
}

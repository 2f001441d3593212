import { type Reader, where } from '../../shared/reading/read.ts';
import { bytes, relativePath } from '../../shared/reading/values.ts';

/** A path inside a project, as Core writes it. */
export const projectPath = (max: number): Reader<string> =>
  where(relativePath(max), value => value === value.trim() && !/^[A-Za-z]:/.test(value));

/** How deep a project's folders go, and how long a path may be in UTF-8. */
const PROJECT_PATH_LIMITS = Object.freeze({ bytes: 512, depth: 16 });

/** A path of the Command Bus. It may hold what a disk would not take: who writes one here asks `pathPolicy` as well. */
export const canonicalProjectPath: Reader<string> = where(
  bytes(PROJECT_PATH_LIMITS.bytes),
  value =>
    value === value.trim() &&
    value.split('/').length <= PROJECT_PATH_LIMITS.depth &&
    value.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..'),
);
export const isCanonicalProjectPath = (value: unknown): value is string => canonicalProjectPath(value) !== undefined;

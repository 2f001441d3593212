import { type Reader, where } from '../../shared/reading/read.ts';
import { relativePath } from '../../shared/reading/values.ts';

/** A path inside a project, as Core writes it. */
export const projectPath = (max: number): Reader<string> =>
  where(relativePath(max), value => value === value.trim() && !/^[A-Za-z]:/.test(value));

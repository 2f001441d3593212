import { type Reader, where } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';

/** A path below some folder that names every folder on its way, and leads nowhere else. */
export const relativePath = (max: number): Reader<string> =>
  where(
    text(max),
    value =>
      !/[\\\u0000-\u001f\u007f]/.test(value) &&
      value.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..'),
  );

/** A path inside a project, as Core writes it. */
export const projectPath = (max: number): Reader<string> =>
  where(relativePath(max), value => value === value.trim() && !/^[A-Za-z]:/.test(value));

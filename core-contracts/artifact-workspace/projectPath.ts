import type { Reader } from '../../shared/reading/read.ts';

const REFUSED = /^\/|^[A-Za-z]:|[\\\u0000-\u001f\u007f]/;

/** A path inside a project, as Core writes it: relative, and naming every folder on its way. */
export const projectPath =
  (max: number): Reader<string> =>
  value =>
    typeof value === 'string' &&
    value.length <= max &&
    value === value.trim() &&
    !REFUSED.test(value) &&
    value.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..')
      ? value
      : undefined;

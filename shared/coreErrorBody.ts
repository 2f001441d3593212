import { isRecord, own } from './reading/read.ts';

const CODE = /^[a-z][a-z0-9_.:-]{0,95}$/;

const filled = (value: unknown): string | null => (typeof value === 'string' && value.trim() !== '' ? value : null);

/** The code of a refusal by Core or the BFF: at the top, under `error`, or an `error` that is one itself. */
export function coreErrorCode(body: unknown): string | null {
  if (!isRecord(body)) return null;
  const error = own(body, 'error');
  const inner = isRecord(error) ? own(error, 'code') : typeof error === 'string' && CODE.test(error) ? error : null;
  return filled(own(body, 'code')) ?? filled(inner);
}

/** What Core or the BFF says about a refusal, in words. */
export function coreErrorMessage(body: unknown): string | null {
  if (!isRecord(body)) return null;
  const error = own(body, 'error');
  const inner = isRecord(error) ? error : {};
  return (
    filled(own(body, 'message')) ??
    filled(own(inner, 'message')) ??
    filled(error) ??
    filled(own(body, 'detail')) ??
    filled(own(inner, 'detail'))
  );
}

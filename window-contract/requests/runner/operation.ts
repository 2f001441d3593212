/** What an operation of the Runner's host answers the window. */
export type OperationResult<Value> =
  | { ok: true; value: Value }
  | { ok: false; code: string; message?: string; details?: Record<string, unknown>; unclear?: true };

export const refused = (code: string) => ({ ok: false as const, code });

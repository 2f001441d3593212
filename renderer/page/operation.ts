import type { OperationResult } from '../../window-contract/requests/runner/operation.ts';
import type { Refusal } from '../state/bridge.ts';

/** What the Runner's host did, as `useAnswer` and `useAction` take it. */
export async function operationAnswer<Value>(request: Promise<OperationResult<Value>>): Promise<Value | Refusal> {
  const result = await request;
  if (result.ok) return result.value;
  return { success: false, code: result.code, ...(result.unclear && { unclear: true }) };
}

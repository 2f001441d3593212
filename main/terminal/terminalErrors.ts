import type { Refusal } from '../../window-contract/requests/request.ts';

export class LocalTerminalHostError extends Error {
  override name = 'LocalTerminalHostError';
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** What a request of the window is answered in place of an exception. */
export const refusal = (code: string, error: string): Refusal => ({ success: false, code, error });

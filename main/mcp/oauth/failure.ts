import type { JsonRecord } from '../../../shared/reading/read.ts';

/** What ends a sign-in. Neither message nor detail ever holds a token, a code or the query of an address. */
export class McpOAuthFailure extends Error {
  override readonly name = 'McpOAuthFailure';
  readonly code: string;
  readonly detail: JsonRecord | null;

  constructor(code: string, message: string, detail: JsonRecord | null = null) {
    super(message);
    this.code = code;
    this.detail = detail;
  }
}

/** By its name: the client is a file of its own, with a class of its own. */
export const isMcpOAuthFailure = (error: unknown): error is McpOAuthFailure =>
  error instanceof Error && error.name === 'McpOAuthFailure';

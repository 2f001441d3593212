/** Why nobody can use a connector now, in the words of its state. */
export class ConnectorFailure extends Error {
  readonly status: 'failed' | 'unreachable' | 'needs_auth';
  readonly detail: { reason: string; httpStatus?: number };
  /** It was asked already, and may have done it. */
  isUnclear = false;
  constructor(status: ConnectorFailure['status'], reason: string, httpStatus?: number) {
    super(reason);
    this.status = status;
    this.detail = { reason, ...(httpStatus !== undefined && { httpStatus }) };
  }
}

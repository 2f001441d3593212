/** Every failure of importing a local folder. The message is a sentence for the user. */
export class LocalFolderImportError extends Error {
  override name = 'LocalFolderImportError';
  readonly code: string;
  /** The HTTP status of a request that Core refused. */
  readonly status: number | null;

  constructor(code: string, message: string, status: number | null = null) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

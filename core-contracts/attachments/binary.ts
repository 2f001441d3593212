/** Copies that Core keeps of programs which a device has inspected. No run is given one. */
export const ASSISTANT_BINARY_ATTACHMENT_KIND = 'assistant_binary';
export const ASSISTANT_BINARY_ATTACHMENT_MIME_TYPE = 'application/x-mach-binary';

const MAX_BYTES = 8 * 1024 * 1024;
export const ASSISTANT_BINARY_UPLOAD_LIMITS = {
  maxBytes: MAX_BYTES,
  /** As base64. */
  dataChars: 4 * Math.ceil(MAX_BYTES / 3),
  libraries: 128,
  libraryChars: 512,
  rpaths: 32,
  entitlementKeys: 64,
  entitlementKeyChars: 200,
  fileName: 255,
} as const;

/** A Local Runner with this feature sends them. */
export const ASSISTANT_BINARY_UPLOAD_RUNNER_FEATURE = 'binary.upload.v1';
export const ASSISTANT_BINARY_UPLOAD_NOT_STORED_REASONS = [
  'switch_off',
  'run_inactive',
  'data_policy',
  'content_invalid',
  'too_large',
  'digest_mismatch',
  'store_failed',
] as const;

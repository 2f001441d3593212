/**
 * What proves to the Runner that a person confirmed something in a box of the system.
 * `LOCAL_NATIVE_CONFIRMATION_CAPABILITY` and `nativeConfirmationMaterial` are assumed.
 */

/** What was confirmed: an approval by its id, or the id of a batch or run that it covers; or a folder's new policy. */
export const LOCAL_NATIVE_CONFIRMATION_PURPOSES = ['approval', 'policy_change'] as const;
/** In the Runner's hello: it issues a key for its connection. */
export const LOCAL_NATIVE_CONFIRMATION_CAPABILITY = 'approval.native_confirmation.v1';
/** The Runner takes no older confirmation. */
export const LOCAL_NATIVE_CONFIRMATION_LIMITS = { ttlMs: 120_000, nonceHexChars: 32, keyHexChars: 64 } as const;

export interface NativeConfirmationSubject {
  purpose: (typeof LOCAL_NATIVE_CONFIRMATION_PURPOSES)[number];
  subjectId: string;
  /** The digest of the facts that the person saw. */
  binding: string;
}

export interface NativeDialogConfirmation {
  kind: 'native_dialog';
  nonce: string;
  expiresAt: string;
  /** HMAC-SHA256 of the material, under the key of the connection. */
  mac: string;
}

export const nativeConfirmationMaterial = (
  { purpose, subjectId, binding }: NativeConfirmationSubject,
  { nonce, expiresAt }: Pick<NativeDialogConfirmation, 'nonce' | 'expiresAt'>,
): string => ['vesk-runner-native-confirmation:v1', purpose, subjectId, binding, nonce, expiresAt].join('|');

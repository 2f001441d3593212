/** Checks what a person confirmed in a box of the system: for these facts alone, once, and not long ago. */
import { createHmac } from 'node:crypto';
import {
  LOCAL_NATIVE_CONFIRMATION_LIMITS,
  type NativeConfirmationSubject,
  nativeConfirmationMaterial,
} from '../../../core-contracts/runner/approvals/nativeConfirmation.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { sameDigest } from '../proofs.ts';
import { type Connection, Refusal } from '../runner.ts';

export const NATIVE_CONFIRMATION_REQUIRED = 'approval_native_confirmation_required';
const spent = new Set<string>();

export function checkConfirmation(
  { nativeConfirmationKey: key }: Connection,
  subject: NativeConfirmationSubject,
  confirmation: unknown,
): void {
  const refuse = (reason: string) => new Refusal(NATIVE_CONFIRMATION_REQUIRED, { reason });
  if (!isRecord(confirmation) || !key) throw refuse('missing');
  const { nonce, expiresAt, mac } = confirmation;
  if (typeof nonce !== 'string' || typeof expiresAt !== 'string') throw refuse('invalid');
  const left = Date.parse(expiresAt) - Date.now();
  if (!(left > 0) || left > LOCAL_NATIVE_CONFIRMATION_LIMITS.ttlMs) throw refuse('expired');
  if (spent.has(nonce)) throw refuse('replayed');
  const material = nativeConfirmationMaterial(subject, { nonce, expiresAt });
  const expected = createHmac('sha256', Buffer.from(key, 'hex')).update(material).digest('hex');
  if (!sameDigest(mac, expected)) throw refuse('mac_differs');
  spent.add(nonce);
}

import { createHash, createPrivateKey, generateKeyPairSync, sign } from 'node:crypto';
import {
  REMOTE_APPROVAL_KEY_ROTATION_PREFIX,
  remoteApprovalKeyRotationPayload,
} from '../../../core-contracts/device-node/signedTexts.ts';
import { REMOTE_APPROVAL_MAX_ROTATIONS } from '../../../core-contracts/device-node/values.ts';
import type { Clock } from '../../../shared/clock.ts';
import { iso } from '../server/accounts.ts';
import type { Records } from '../server/records.ts';

interface ApprovalKeys {
  privateKey: string;
  key: { algorithm: 'ed25519'; keyId: string; publicKey: string };
  rotations: unknown[];
}

/** The key with which Core signs approvals that were given elsewhere, and how it came to be the current one. */
export function openApprovalKeys({ records, clock }: { records: Records; clock: Clock }) {
  const shelf = records.listed<ApprovalKeys>('approval-keys');

  function make(): Pick<ApprovalKeys, 'privateKey' | 'key'> {
    const pair = generateKeyPairSync('ed25519');
    const publicKey = pair.publicKey.export({ format: 'jwk' }).x!;
    const keyId = `rak_${createHash('sha256').update(Buffer.from(publicKey, 'base64url')).digest('hex').slice(0, 32)}`;
    const privateKey = String(pair.privateKey.export({ type: 'pkcs8', format: 'pem' }));
    return { privateKey, key: { algorithm: 'ed25519', keyId, publicKey } };
  }
  function keys(): ApprovalKeys {
    const found = shelf.get('current') ?? { ...make(), rotations: [] };
    shelf.put('current', found);
    return found;
  }
  return {
    current() {
      const { key, rotations } = keys();
      return { key, rotations };
    },
    /** Takes a new key, which the old one vouches for. */
    rotate() {
      const old = keys();
      const next = make();
      const rotation = {
        fromKeyId: old.key.keyId,
        toKeyId: next.key.keyId,
        toPublicKey: next.key.publicKey,
        issuedAt: iso(clock.now()),
      };
      const text = remoteApprovalKeyRotationPayload(rotation)!;
      const signature = sign(null, Buffer.from(text), createPrivateKey(old.privateKey)).toString('base64url');
      const rotations = [...old.rotations, { version: REMOTE_APPROVAL_KEY_ROTATION_PREFIX, ...rotation, signature }];
      shelf.put('current', { ...next, rotations: rotations.slice(-REMOTE_APPROVAL_MAX_ROTATIONS) });
    },
  };
}

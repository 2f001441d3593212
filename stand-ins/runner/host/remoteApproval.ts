/** The key by which approvals from elsewhere are checked. It is never written down. */
import { createPublicKey, verify } from 'node:crypto';
import { remoteApprovalKeyRotationPayload } from '../../../core-contracts/device-node/signedTexts.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { Refusal, type Subject } from '../runner.ts';

interface Pinned {
  keyId: string;
  publicKey: string;
}

const SPKI_PREFIX = Buffer.from('302a300506032b6570032100', 'hex');

function readKey(record: JsonRecord, [idName, keyName]: [string, string]): Pinned {
  const [keyId, publicKey] = [own(record, idName), own(record, keyName)];
  if (typeof keyId !== 'string' || typeof publicKey !== 'string') throw new Refusal('remote_approval_key_invalid');
  return { keyId, publicKey };
}

/** Whether the old key says that the new one takes its place. */
function isSigned(rotation: JsonRecord, { publicKey }: Pinned): boolean {
  const payload =
    remoteApprovalKeyRotationPayload(rotation as unknown as Parameters<typeof remoteApprovalKeyRotationPayload>[0]) ??
    '';
  const der = Buffer.concat([SPKI_PREFIX, Buffer.from(publicKey, 'base64url')]);
  const key = createPublicKey({ key: der, format: 'der', type: 'spki' });
  return verify(null, Buffer.from(payload), key, Buffer.from(String(own(rotation, 'signature')), 'base64url'));
}

export const remoteApprovalMethods: Subject = runner => {
  let pinned: Pinned | null = runner.coreApprovalKey;
  return {
    'remoteApproval.status': () => ({ pinned: pinned !== null, keyId: pinned?.keyId ?? null }),
    'remoteApproval.pinKey'(key) {
      if (pinned) throw new Refusal('remote_approval_key_pinned');
      pinned = readKey(key, ['keyId', 'publicKey']);
      return {};
    },
    'remoteApproval.rotateKey'({ rotation }) {
      if (
        !pinned ||
        !isRecord(rotation) ||
        own(rotation, 'fromKeyId') !== pinned.keyId ||
        !isSigned(rotation, pinned)
      ) {
        throw new Refusal('remote_approval_rotation_invalid');
      }
      pinned = readKey(rotation, ['toKeyId', 'toPublicKey']);
      return {};
    },
    'remoteApproval.unpinKey'() {
      pinned = null;
      return {};
    },
  };
};

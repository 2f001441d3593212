/** The person's phone: it writes to a chat of their computer, and steers it where the computer allows that. */
import {
  buildRemoteControlThreadPayloadV1,
  REMOTE_CONTROL_THREAD_V1_VERSION,
} from '../../../core-contracts/device-node/signedTexts.ts';
import { remoteControlRoutes } from '../../../core-contracts/tasks/remoteControl.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { nodeIdOf } from '../runner/agentRuns.ts';
import type { CreateRequest } from '../runs/createRequest.ts';
import { restOf } from '../runs/script.ts';
import { iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';

const WRITES_AFTER_MS = 5_000;

/** Sends the rest of the message from the phone, to the computer that sent the message. */
export function writeFromPhone(
  core: Core,
  { conversationId, userText, originAttestation }: CreateRequest,
  userId: string,
) {
  const deviceId = originAttestation?.deviceId ?? core.devices.of(userId).at(-1)?.deviceId;
  if (deviceId === undefined) return;
  const words = restOf(userText) || 'What did I miss?';
  core.clock.after(WRITES_AFTER_MS, () => {
    core.deviceQueue.add({ conversationId, nodeId: nodeIdOf(deviceId), userText: words });
  });
}

export function remoteControlHandlers({ accounts, conversations, devices, records, clock }: Core) {
  const threads = records.listed<JsonRecord & { userId: string; conversationId: string }>('remote-threads');
  return serve(remoteControlRoutes, accounts.signedIn, {
    list({ account, values }) {
      const own = threads.all().filter(one => one.userId === account.userId);
      return ok({ threads: own.filter(one => !values.conversationId || one.conversationId === values.conversationId) });
    },
    change({ account, body, values }) {
      const { conversationId } = values;
      if (!conversations.get(conversationId, account.userId)) return notFound('remote_control_thread');
      const { enabled } = body;
      const proof = isRecord(body['signature']) ? body['signature'] : {};
      const { version, deviceId, signedAt, nonce, signature } = proof;
      const device = devices.get(String(deviceId));
      const isOwn = device?.userId === account.userId && version === REMOTE_CONTROL_THREAD_V1_VERSION;
      if (!isOwn || typeof enabled !== 'boolean') {
        return refuse(403, 'remote_control_thread_signature_required', 'Only the computer itself can change this.');
      }
      const text = buildRemoteControlThreadPayloadV1({
        deviceId: device.deviceId,
        userId: account.userId,
        conversationId,
        enabled,
        signedAtMs: Number(signedAt),
        nonce: String(nonce),
      });
      const refused = devices.checkSignature('remote control', { publicKey: device.publicKey, text, signature, nonce });
      if (refused instanceof Reply) return refused;
      const nodeId = nodeIdOf(device.deviceId);
      const key = `${nodeId} ${conversationId}`;
      const thread = {
        userId: account.userId,
        conversationId,
        nodeId,
        enabled,
        deviceSwitch: true,
        effective: enabled,
        generation: Number(threads.get(key)?.['generation'] ?? 0) + 1,
        changedAt: iso(clock.now()),
      };
      threads.put(key, thread);
      return ok({ thread });
    },
  });
}

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { message, send } from '../../../stand-ins/core/runs/testing/turns.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import { deviceOnCore } from '../testing/deviceOnCore.ts';
import {
  type ChatOriginInput,
  chatOriginAttestationFor,
  createUploadedAttachmentLedger,
  withChatOriginAttestation,
  withUploadLedger,
} from './chatOriginAttestation.ts';
import { createCoreDeviceSigner } from './coreDeviceSignatures.ts';
import { generateIdentity } from './deviceIdentityCore.ts';

const path = '/api/chat/runs';
const ref = (attachmentId: string) => ({ attachmentId, contentHash: `hash-${attachmentId}` });
const identity = generateIdentity();
const signer = createCoreDeviceSigner({ identity: () => identity, userId: () => 'user-1' });

test('Core takes the word of the device for the files of a message', async t => {
  const { core, clock, held, user, actions } = await deviceOnCore(t);
  await actions.register({});
  const desktop = createTestDesktop(core);
  desktop.token = user.token;
  const file = { fileName: 'a.txt', mimeType: 'text/plain', kind: 'user_file_attachment', contentBase64: 'QQ==' };
  const headers = { [IDEMPOTENCY_KEY_HEADER]: 'm1:attachment:0' };
  const { register } = attachmentRoutes;
  const body = { conversationId: 'conversation-1', ...file };
  const { attachmentRef } = (await desktop.ask(register, register.path(), { headers, body })).body;
  const withOrigin = (userId: string) =>
    withChatOriginAttestation({
      path,
      body: message('Hello', { attachments: [attachmentRef] }),
      newlyRegisteredRefs: [attachmentRef],
      ledger: createUploadedAttachmentLedger(),
      ownerKey: 'owner',
      signer: createCoreDeviceSigner({ identity: () => held.identity, userId: () => userId, clock }),
    });
  assert.equal((await send(desktop, withOrigin('another'))).body.error.code, 'device_signature_invalid');
  const sent = withOrigin(user.userId);
  assert.ok('originAttestation' in sent);
  assert.equal((await send(desktop, sent)).body.run.status, 'queued');
});

test('only files that this process handed over itself, in this conversation, are attested', () => {
  const ledger = createUploadedAttachmentLedger();
  ledger.record({ ownerKey: 'owner', conversationId: 'c1', ...ref('uploaded') });
  const ids = { conversationId: 'c1', runId: 'r1', clientMessageId: 'm1', idempotencyKey: 'k1' };
  const both = { ...ids, attachments: [ref('uploaded'), ref('sent')] };
  const input: ChatOriginInput = {
    path,
    body: both,
    newlyRegisteredRefs: [null, ref('sent')],
    ledger,
    ownerKey: 'owner',
    signer,
  };
  assert.ok(chatOriginAttestationFor(input));
  assert.ok(chatOriginAttestationFor({ ...input, body: { ...both, runTarget: null } }));
  const throwing = () => {
    throw new Error('no key');
  };
  const without: Partial<ChatOriginInput>[] = [
    { path: `${path}/r1` },
    { body: null },
    { body: { ...both, runTarget: { agent: 1 } } },
    { body: { ...both, conversationId: 'c2' } },
    { body: { ...both, runId: '' } },
    { body: { ...both, attachments: [] } },
    { body: ids },
    { body: { ...both, attachments: [ref('sent'), ref('named by the window')] } },
    { body: { ...both, attachments: [ref('sent'), { attachmentId: 'x' }] } },
    { newlyRegisteredRefs: [] },
    { ownerKey: 'another' },
    { signer: { chatOrigin: throwing } },
    { signer: { chatOrigin: of => ({ ...signer.chatOrigin(of)!, more: 1 }) } },
  ];
  for (const change of without) {
    const changed = { ...input, ...change };
    assert.equal(withChatOriginAttestation(changed), changed.body, JSON.stringify(change));
  }
});

test('uploads are remembered for an hour, the newest 256 of them', () => {
  const clock = new TestClock();
  const ledger = createUploadedAttachmentLedger({ clock, max: 3 });
  const entry = (id: string) => ({ ownerKey: 'owner', conversationId: 'c1', ...ref(id) });
  const there = () => ['a', 'b', 'c', 'd'].filter(id => ledger.has(entry(id))).join('');
  for (const id of ['a', 'b', 'c', 'a', 'd']) ledger.record(entry(id));
  assert.equal(there(), 'acd');
  clock.set(clock.now() + 3_600_000);
  assert.equal(there(), 'acd');
  ledger.record(entry('c'));
  clock.set(clock.now() + 1);
  assert.equal(there(), 'c');
  ledger.clear();
  ledger.record({ ...entry('a'), ownerKey: '' });
  ledger.record({ ...entry('a'), conversationId: 'c'.repeat(513) });
  ledger.record({ ...entry('a'), contentHash: '' });
  assert.equal(ledger.size, 0);
});

test('the uploader stays itself, and an account that changed in the middle leaves nothing behind', async () => {
  const ledger = createUploadedAttachmentLedger();
  let owner = 'owner';
  const plain = {
    activeCount: 0,
    async upload(input: { conversationId?: string; answer: unknown; next?: string }, _onProgress: () => void) {
      plain.activeCount++;
      if (input.next !== undefined) owner = input.next;
      return input.answer;
    },
  };
  const uploader = withUploadLedger(plain, { ownerKey: () => owner, ledger });
  const good = { success: true, attachmentRef: { ...ref('a'), more: 1 } };
  const attempts = [
    { conversationId: 'c1', answer: { ...good, success: false } },
    { conversationId: 'c1', answer: { success: true } },
    { answer: good },
    { conversationId: 'c1', answer: good, next: 'next' },
  ];
  for (const input of attempts) assert.equal(await uploader.upload(input, () => {}), input.answer);
  assert.deepEqual([ledger.size, uploader.activeCount], [0, 4]);
  await uploader.upload({ conversationId: 'c1', answer: good }, () => {});
  assert.ok(ledger.has({ ownerKey: 'next', conversationId: 'c1', ...ref('a') }));
});

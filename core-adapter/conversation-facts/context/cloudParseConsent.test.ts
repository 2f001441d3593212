import assert from 'node:assert/strict';
import { test } from 'node:test';
import { consent, parser, cloudParseQuestion as sent } from '../testing/cloudParseQuestion.ts';
import {
  assistantAttachmentCloudParseConsentRequest,
  readAssistantAttachmentCloudParseConsentRequest,
  readAssistantRunCloudParseConsentRequired,
} from './cloudParseConsent.ts';

const question = readAssistantRunCloudParseConsentRequired(sent)!;

test('a question is read whole or not at all', () => {
  const { stepId: _, phase: __, ...read } = sent;
  assert.deepEqual(question, { ...read, localizedDetail: null });
  const scopes = ['document', 'planet', 'document'];
  const some = readAssistantRunCloudParseConsentRequired({ ...sent, consent: { ...consent, scopes } });
  assert.deepEqual(some?.consent.scopes, ['document']);
  const refused = [
    { phase: 'agent' },
    { retainOriginal: true },
    { dataPolicy: 'local_project_cloud_model' },
    { dataPolicy: 'strict_local' },
    { byteLength: 64 * 1024 * 1024 + 1 },
    { format: 'docx' },
    { consent: { ...consent, purpose: 'training' } },
    { consent: { ...consent, scopes: ['planet'] } },
    { consent: { ...consent, path: consent.path.replace(/a{32}/, 'b'.repeat(32)) } },
    { consent: { ...consent, path: `${consent.path}?x` } },
  ];
  for (const change of refused)
    assert.equal(readAssistantRunCloudParseConsentRequired({ ...sent, ...change }), null, JSON.stringify(change));
});

test("the user's answer allows no more than was asked", () => {
  const answer = (...choice: ['granted' | 'declined', boolean?]) =>
    assistantAttachmentCloudParseConsentRequest(question, ...choice);
  assert.deepEqual(answer('granted', true), {
    path: consent.path,
    body: {
      contentHash: sent.contentHash,
      ...parser,
      conversationId: 'c',
      decision: 'granted',
      scope: 'conversation_same_format',
    },
  });
  assert.equal(answer('granted')?.body.scope, 'document');
  assert.equal(answer('declined')?.body.scope, 'document');
  assert.equal(answer('declined', true), null);
  const single = { ...question, consent: { ...question.consent, scopes: ['document' as const] } };
  assert.equal(assistantAttachmentCloudParseConsentRequest(single, 'granted', true)?.body.scope, 'document');
});

test('only an answer to such a question may be sent', () => {
  const { body } = assistantAttachmentCloudParseConsentRequest(question, 'granted', true)!;
  const read = readAssistantAttachmentCloudParseConsentRequest;
  assert.deepEqual(read(body), body);
  const refused = [
    { ...body, more: 1 },
    { ...body, provider: 'other' },
    { ...body, decision: 'declined' },
    { ...body, contentHash: 'B'.repeat(64) },
    { ...body, conversationId: 'c'.repeat(513) },
    null,
  ];
  for (const value of refused) assert.equal(read(value), null, JSON.stringify(value));
});

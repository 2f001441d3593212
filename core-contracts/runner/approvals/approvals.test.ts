import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ApprovalDecisionExtras, buildApprovalDecision, outsideRootRememberRule } from './approvalDecision.ts';
import type { LocalApprovalKind } from './approvalKinds.ts';
import { type LocalApprovalRequest, readApprovalRequest } from './approvalRequest.ts';
import {
  sandboxEvidenceOf,
  sanitizeApprovalFileBatch,
  sanitizeApprovalSshFacts,
  sanitizeApprovalVpnFacts,
} from './approvalSubjects.ts';
import { localRunnerSshSecretTokenOf } from './approvalTokens.ts';
import type { PermissionRule } from './permissionPolicy.ts';

type Args = [approve: boolean, remember: PermissionRule | null, acknowledged?: boolean, extra?: ApprovalDecisionExtras];
const id = `runner_approval_${'0a'.repeat(16)}`;
const digest = 'ab'.repeat(32);
const allow = (pattern: string) => ({ effect: 'allow' as const, match: { kind: 'path' as const, pattern } });
const asked = (kind: LocalApprovalKind, more: object = {}): LocalApprovalRequest =>
  readApprovalRequest({ approvalId: id, kind, rootId: 'local_root_1', entryDigest: digest, ...more }) ??
  assert.fail('unreadable');

test('a decision carries what was decided and nothing else', () => {
  const confirmation = { kind: 'native_dialog' as const, nonce: 'n', expiresAt: 't', mac: 'm' };
  const rule = allow('dist/**');
  const all = { confirmation, reviewDigest: digest, grantScope: true, grantSite: true };
  const base = { approvalId: id, rootId: 'local_root_1', approve: true };
  const cases: [LocalApprovalRequest, Args, object][] = [
    [
      asked('write'),
      [false, rule, true, { ...all, deniedReason: 'automation_context' }],
      { ...base, approve: false, deniedReason: 'automation_context' },
    ],
    [asked('escalation'), [true, rule, false, all], { ...base, confirmation, reviewDigest: digest }],
    [
      asked('escalation'),
      [true, rule, true, { senderFrame: 'x'.repeat(300) }],
      { ...base, acknowledged: true, decidedVia: { senderFrame: 'x'.repeat(200) } },
    ],
    [
      asked('write'),
      [true, rule, true, all],
      { ...base, remember: rule, grantScope: true, confirmation, reviewDigest: digest },
    ],
    [
      asked('browser_action', { subject: { siteGrantOffer: { site: 'shop.example', category: 'purchase' } } }),
      [true, null, false, { grantSite: true, reviewDigest: digest.toUpperCase() }],
      { ...base, grantSite: true },
    ],
  ];
  for (const [request, args, expected] of cases) assert.deepEqual(buildApprovalDecision(request, ...args), expected);
});

test('only a folder below the home is ever remembered for writes outside', () => {
  const cases: [string, boolean][] = [
    ['~/site/**', true],
    ['~/a/b/**', true],
    ['~/**', false],
    ['~/./**', false],
    ['~/a/../**', false],
    ['~/a//**', false],
    ['~/a*/**', false],
    ['site/**', false],
  ];
  for (const [pattern, offered] of cases) {
    const request = asked('write_outside_root', { suggestedRule: allow(pattern) });
    assert.equal(outsideRootRememberRule(request) !== null, offered, pattern);
  }
  const rule = { suggestedRule: allow('~/site/**') };
  assert.equal(outsideRootRememberRule(asked('write', rule)), null);
  assert.equal(outsideRootRememberRule(asked('write_outside_root', { ...rule, subject: { action: 'trash' } })), null);
});

test('a request shows what it is about, and never its secret', () => {
  const ssh = { host: 'h.example', port: 22, username: 'me', prompt: ' \n ', secretToken: 'token-123456' };
  const params = { approvalId: id, kind: 'ssh_credential', subject: { summary: 'Sign in\nto h', ssh } };
  const request = readApprovalRequest(params);
  assert.equal(request?.subject, 'Sign in ⏎ to h');
  assert.deepEqual(request?.ssh, {
    host: 'h.example',
    port: 22,
    username: 'me',
    hostKeySha256: null,
    secretKind: null,
    prompt: null,
    echo: false,
    targetSource: null,
    credentialSource: null,
  });
  assert.ok(!JSON.stringify(request).includes('token-123456'));
  assert.equal(localRunnerSshSecretTokenOf(params), 'token-123456');
  assert.equal(localRunnerSshSecretTokenOf({ ...params, kind: 'ssh_host_key' }), null);
  assert.equal(readApprovalRequest({ ...params, kind: 'later' }), null);
  assert.equal(readApprovalRequest({ ...params, approvalId: 'x' }), null);

  const grant = { runId: 'r1', bindingGeneration: 0, policyRevision: 0, bindingDigest: digest };
  assert.equal(asked('run_unsandboxed_grant', { subject: { runGrant: grant } }).runGrant, undefined);
  const categories = ['payment', 'later'].map(category => asked('browser_action', { subject: { category } }).category);
  assert.deepEqual(categories, ['payment', undefined]);
  const denied = asked('sandbox_denied', { subject: { detail: 'Open paths: ~/a (read), ~/b (write), ~/c' } });
  assert.deepEqual(denied.openPaths, { read: ['~/a'], write: ['~/b'], source: 'detail', incomplete: true });
});

test('strict records refuse what they do not know', () => {
  const vpn = { provider: 'openvpn', profile: 'work' };
  assert.ok(sanitizeApprovalVpnFacts(vpn));
  for (const bad of [{ note: 1 }, { echo: 'yes' }, { authUrl: 'http://a.example' }, { secretToken: '' }]) {
    assert.equal(sanitizeApprovalVpnFacts({ ...vpn, ...bad }), null, JSON.stringify(bad));
  }
  const ssh = { host: 'h', port: 22, username: 'me' };
  const file = { kind: 'attachment', attachmentId: `assistant_attachment_${'0a'.repeat(16)}`, fileName: 'hosts.txt' };
  assert.deepEqual(sanitizeApprovalSshFacts({ ...ssh, targetSource: file })?.targetSource, file);
  // It stands right before the host, and would turn that round.
  assert.equal(sanitizeApprovalSshFacts({ ...ssh, username: 'me\u202e' })?.username, 'me');
  for (const bad of [
    { port: 0 },
    { port: 65_536 },
    { targetSource: { ...file, secretRef: 'a' } },
    { credentialSource: file },
  ]) {
    assert.equal(sanitizeApprovalSshFacts({ ...ssh, ...bad }), null, JSON.stringify(bad));
  }
});

test('counts are bounded, and evidence is short', () => {
  const batch = {
    batchId: `file_batch_${'0a'.repeat(16)}`,
    origin: 'agent',
    deletes: 2_000_000,
    moves: 0,
    creates: 0,
    modifies: 1,
    runOriginalsSoFar: 0,
    reviewRequired: true,
    listDigest: digest,
    bindingDigest: digest,
  };
  const read = sanitizeApprovalFileBatch({ ...batch, calls: 65, copies: 0, renames: 2, copiesOutDirBytes: 5_000_000 });
  assert.deepEqual(read, {
    ...batch,
    deletes: 1_000_000,
    outside: 0,
    calls: 1,
    renames: 2,
    copiesOutDirBytes: 5_000_000,
  });
  assert.equal(sanitizeApprovalFileBatch({ ...batch, reviewRequired: 1 }), null);
  const items = Array.from({ length: 6 }, (_, at) => ({
    operation: 'file-write',
    target: at === 0 ? ' ' : `/p${at}\n`,
  }));
  assert.deepEqual(
    sandboxEvidenceOf(items)?.map(({ target }) => target),
    ['/p1', '/p2', '/p3', '/p4'],
  );
  assert.equal(sandboxEvidenceOf([]), null);
});

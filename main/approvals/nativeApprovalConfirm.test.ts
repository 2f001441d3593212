import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { AutomationContext } from '../shared/native/automationContext.ts';
import {
  createNativeApprovalConfirmer,
  mintNativeConfirmation,
  NATIVE_CONFIRM_TEXT_LIMIT,
} from './nativeApprovalConfirm.ts';
import { type NativeConfirmPrompt, nativeConfirmDialogOptions } from './nativeConfirmText.ts';

const key = 'ab'.repeat(32);
const subject = { purpose: 'approval' as const, subjectId: 'runner_approval_1', binding: 'cd'.repeat(32) };
const prompt: NativeConfirmPrompt = {
  kind: 'escalation',
  subject: 'npm install',
  folder: '~/site',
  deviceName: 'desk',
  network: null,
  evidence: [],
};

function desk(reasons: AutomationContext['reasons'] = []) {
  const log = recordingLog();
  const clock = new TestClock(Date.parse('2026-01-01T12:00:00.000Z'));
  const shown: Electron.MessageBoxOptions[] = [];
  const answers: ((response: number) => void)[] = [];
  const session = new AbortController();
  const confirmer = createNativeApprovalConfirmer({
    clock,
    nonce: () => '0a'.repeat(16),
    dialogMaxMs: 1_000,
    sessionSignal: () => session.signal,
    person: {
      log,
      automation: () => ({ automated: reasons.length > 0, reasons }),
      showMessageBox(box) {
        shown.push(box);
        return new Promise(resolve => {
          answers.push(response => resolve({ response }));
          box.signal?.addEventListener('abort', () => resolve({ response: 0 }));
        });
      },
    },
  });
  return { ...confirmer, clock, log, shown, answers, session };
}

test('only the named button makes a proof, and it lasts for a minute', async () => {
  const { confirm, answers, log } = desk();
  const asked = confirm(prompt, subject, key);
  answers[0]?.(1);
  const confirmation = mintNativeConfirmation(key, subject, {
    nonce: '0a'.repeat(16),
    expiresAt: '2026-01-01T12:01:00.000Z',
  });
  assert.deepEqual(await asked, { ok: true, confirmation });
  assert.match(confirmation.mac, /^[0-9a-f]{64}$/);
  assert.ok(!log.lines.join().includes(confirmation.nonce) && !log.lines.join().includes(key));
  const cancelled = confirm(prompt, subject, key);
  answers[1]?.(0);
  assert.deepEqual(await cancelled, { ok: false, code: 'native_dialog_cancelled' });
});

test('nobody but a person is asked, and never without a key or with half a text', async () => {
  const driven = desk(['inspector_active']);
  assert.deepEqual(await driven.confirm(prompt, subject, null), { ok: false, code: 'automation_context' });
  const free = desk();
  for (const bad of [null, 'ab', key.toUpperCase()]) {
    assert.deepEqual(
      await free.confirm(prompt, subject, bad),
      { ok: false, code: 'native_confirmation_unavailable' },
      JSON.stringify(bad),
    );
  }
  const long = {
    ...prompt,
    kind: 'remember_batch' as const,
    changes: ['allow path x/**'.padEnd(NATIVE_CONFIRM_TEXT_LIMIT)],
  };
  assert.deepEqual(await free.confirm(long, subject, key), { ok: false, code: 'native_confirmation_text_too_long' });
  assert.deepEqual([driven.shown, free.shown], [[], []]);
});

test('a box that was replaced, stood open too long or outlived its session confirms nothing', async () => {
  const { confirm, answers, clock, session, log } = desk();
  const first = confirm(prompt, subject, key);
  const second = confirm(prompt, subject, key);
  await clock.advance(1_000);
  const third = confirm(prompt, subject, key);
  session.abort();
  answers[2]?.(1);
  for (const asked of [first, second, third]) {
    assert.deepEqual(await asked, { ok: false, code: 'native_confirmation_unavailable' });
  }
  const ends = log.lines.filter(line => line.includes('aborted')).map(line => line.split(': ').at(-1));
  assert.deepEqual(ends.sort(), ['session ended', 'superseded', 'time limit']);
});

test('the box says what happens, where, and what is given up', () => {
  const box = (change: Partial<NativeConfirmPrompt>, locale = 'en') =>
    nativeConfirmDialogOptions({ ...prompt, ...change }, locale);
  const evidence = Array.from({ length: 5 }, (_, at) => ({ operation: 'file-write', target: `/p${at}` }));
  const lines =
    box({ evidence, rememberRule: 'allow path ~/a/**', subject: 'a\nFolder: ~/safe' }).detail?.split('\n') ?? [];
  assert.deepEqual(lines.slice(0, 6), [
    'To approve: a',
    '    Folder: ~/safe',
    'Also allowed later: allow path ~/a/**',
    'Folder: ~/site',
    'Computer: desk',
    'Blocked by the sandbox: file-write /p0; file-write /p1; file-write /p2',
  ]);
  assert.match(box({ kind: 'write_outside_root', trash: true }).message, /Trash/);
  assert.match(box({ kind: 'write_outside_root' }).message, /outside the project folder/);
  const review = {
    object: 'a.txt',
    directory: 'root:1',
    destination: null,
    recoverable: 'not_recoverable',
    recoverableNote: 'gone',
  };
  assert.ok(
    box({ review }).detail?.startsWith('What really happens:\nObject: a.txt\nUndo: Cannot be undone — gone\n\n'),
  );
  const grant = box({ kind: 'run_unsandboxed_grant', taskTitle: 'Build' }, 'zh');
  assert.deepEqual(grant.buttons, ['取消', '允许本任务']);
  assert.ok(grant.detail?.startsWith('文件夹: site\n任务: Build\n电脑: desk\n\n'));
  const policy = {
    scope: 'unsandboxed',
    approval: 'never_ask',
    network: 'on',
    allowlist: [],
    newRules: ['path dist/**'],
  } as const;
  assert.match(
    box({ kind: 'policy_change', policy: { ...policy, allowlist: [] } }).detail ?? '',
    /Changes:\n {2}Reach: without a sandbox\n/,
  );
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  previewStartForBindingRequest,
  readLocalRunnerPreviewForBinding,
  readLocalRunnerPreviewReadiness,
} from './bindingPreview.ts';

const none = { status: null, durationMs: null, reason: null, contentType: null, title: null, bytes: null };

test('a page is ready only when it answered so', () => {
  const cases: [probe: object, read: object | null][] = [
    [
      { ok: true, status: 399, reason: 'timeout' },
      { ok: true, ...none, status: 399 },
    ],
    [{ ok: true, status: 404 }, null],
    [{ ok: true, status: 600 }, null],
    [{ ok: true }, null],
    [{ status: 200 }, null],
    [
      { ok: false, status: 404, reason: 'timeout' },
      { ok: false, ...none, status: 404 },
    ],
    [
      { ok: false, reason: 'timeout', durationMs: 600_001 },
      { ok: false, ...none, reason: 'timeout' },
    ],
    [
      { ok: false, reason: 'mood', bytes: 0, title: ' T ', contentType: ' ' },
      { ok: false, ...none, bytes: 0, title: 'T' },
    ],
    [
      { ok: false, title: ` ${'t'.repeat(120)}` },
      { ok: false, ...none },
    ],
  ];
  for (const [probe, read] of cases)
    assert.deepEqual(readLocalRunnerPreviewReadiness(probe), read, JSON.stringify(probe));
});

test("a folder's preview lies on this computer, at the port that is named", () => {
  const address = (port: number, digits = 48) => `http://127.0.0.1:${port}/?vesk_preview=${'a'.repeat(digits)}`;
  const sent = { previewId: `preview_session_${'0'.repeat(32)}`, port: 5173, url: address(5173) };
  const read = { ...sent, kind: 'static', source: 'project', entry: '', reused: false };
  const cases: [more: object, read: object | null][] = [
    [{ kind: 'dev_server', entry: 'e'.repeat(513), reused: 1, ready: { ok: true } }, read],
    [
      { entry: 'a.html', reused: true, ready: { ok: false } },
      { ...read, entry: 'a.html', reused: true, ready: { ok: false, ...none } },
    ],
    [{ url: address(5174) }, null],
    [{ url: address(5173, 47) }, null],
    [{ url: `${address(5173)}#x` }, null],
    [{ port: 1023, url: address(1023) }, null],
    [{ previewId: 'preview_session_0' }, null],
  ];
  for (const [more, expected] of cases)
    assert.deepEqual(readLocalRunnerPreviewForBinding({ ...sent, ...more }), expected, JSON.stringify(more));
});

test('a preview is asked for a folder, or for a file that is not hidden in it', () => {
  const bindingId = `workspace_binding_${'0'.repeat(32)}`;
  for (const entry of [undefined, null, ''])
    assert.deepEqual(previewStartForBindingRequest(bindingId, entry), { bindingId }, JSON.stringify(entry));
  assert.deepEqual(previewStartForBindingRequest(bindingId, 'docs/a.html'), { bindingId, entry: 'docs/a.html' });
  const refused = ['/a', 'a//b', 'a/../b', '.env', 'a/.git/config', 'a\\b', 'a/', 'e'.repeat(513), 7];
  for (const entry of refused)
    assert.equal(previewStartForBindingRequest(bindingId, entry), null, JSON.stringify(entry));
  assert.equal(previewStartForBindingRequest('local_root_1'), null);
});

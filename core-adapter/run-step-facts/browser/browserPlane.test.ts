import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import {
  browserPlaneBffPath,
  parseAssistantRunBrowserPlaneEvent,
  readAssistantRunBrowserPlanePayload,
  readBrowserPlaneStateResponse,
} from './browserPlane.ts';

const payload = {
  stepId: 'run.browser_plane',
  phase: 'agent',
  status: 'completed',
  safeCode: 'run_browser_plane',
  plane: 'cloud',
  reasonCode: 'login_needs_desktop',
};
const bindingCard = {
  kind: 'browser_login_binding',
  options: ['bind_desktop', 'continue_in_cloud'],
  decisionPath: '/v1/chat/runs/run:1/browser-plane',
};
const read = (more: object) => readAssistantRunBrowserPlanePayload({ ...payload, ...more });

test('what Core adds to the plane of a run counts only where it fits', () => {
  assert.deepEqual(read({ cloudBackend: 'core_browser', bindingCard, newer: 1 }), {
    plane: 'cloud',
    reasonCode: 'login_needs_desktop',
    detail: { zh: '使用云端浏览器', en: 'Uses a browser in the cloud' },
    cloudBackend: 'core_browser',
    webApproval: null,
    bindingCard: { ...bindingCard, runId: 'run:1' },
    choice: null,
  });
  const inApp = { plane: 'in_app', reasonCode: 'desktop_available' };
  const refusal = { allowed: false, reason: 'remote_control_off' };
  assert.deepEqual(read({ ...inApp, webApproval: refusal })?.webApproval, refusal);
  assert.equal(read({ webApproval: refusal })?.webApproval, null);
  assert.equal(read({ ...inApp, webApproval: { ...refusal, allowed: true } })?.webApproval, null);
  assert.equal(read({ ...inApp, cloudBackend: 'core_browser' })?.cloudBackend, null);

  assert.equal(read({ bindingCard, choice: 'bind_desktop' })?.choice, 'bind_desktop');
  const without: object[] = [
    { bindingCard, choice: null },
    { bindingCard, reasonCode: 'no_desktop' },
    { bindingCard: { ...bindingCard, options: bindingCard.options.toReversed() } },
    { bindingCard: { ...bindingCard, decisionPath: '/v1/chat/runs/../browser-plane' } },
    { bindingCard: { ...bindingCard, title: 'x' } },
  ];
  for (const more of without) assert.equal(read(more)?.bindingCard, null, JSON.stringify(more));

  for (const more of [{ phase: 'tool' }, { safeCode: 'x' }, { plane: 'system' }, { reasonCode: 'x' }]) {
    assert.equal(read(more), null, JSON.stringify(more));
  }
});

test("a plane without Core's words in both languages has words of its own", () => {
  const own = read({})?.detail;
  assert.deepEqual(read({ localizedDetail: { zh: ' 云端 ', en: 'Cloud' } })?.detail, { zh: '云端', en: 'Cloud' });
  for (const zh of ['x'.repeat(201), '  ', 1]) {
    assert.deepEqual(read({ localizedDetail: { zh, en: 'Cloud' } })?.detail, own, JSON.stringify(zh));
  }
});

test('the event of a plane is kept as it came', () => {
  const event = stepEvent({ ...payload, newer: 1 });
  assert.equal(parseAssistantRunBrowserPlaneEvent(event), event);
  assert.equal(parseAssistantRunBrowserPlaneEvent({ ...event, ninth: 1 }), null);
  assert.equal(parseAssistantRunBrowserPlaneEvent({ ...event, payload: { ...payload, plane: 'x' } }), null);
});

test('a run and the path that its card names lead to the same place', () => {
  const path = '/api/chat/runs/run_1/browser-plane';
  for (const named of ['run_1', '/v1/chat/runs/run_1/browser-plane', path]) {
    assert.equal(browserPlaneBffPath(named), path, JSON.stringify(named));
  }
  for (const named of ['..', '.', '', 7, '/v1/chat/runs/../browser-plane', '/v1/memory']) {
    assert.equal(browserPlaneBffPath(named), null, JSON.stringify(named));
  }
});

test('the state of a plane stands without its plane, and not without a sound choice', () => {
  const state = { ok: true, runId: 'r', choice: null };
  const choice = { choice: 'bind_desktop', decidedAt: '2026-01-01T00:00', runId: 'r' };
  assert.deepEqual(readBrowserPlaneStateResponse(state), { runId: 'r', plane: null, choice: null });
  assert.deepEqual(readBrowserPlaneStateResponse({ ...state, choice, plane: { plane: 'x' } }), {
    runId: 'r',
    plane: null,
    choice,
  });
  assert.equal(readBrowserPlaneStateResponse({ ...state, plane: payload })?.plane?.plane, 'cloud');
  const refused: object[] = [
    { choice: undefined },
    { choice: { ...choice, decidedAt: 'yesterday' } },
    { runId: '..' },
    { ok: false },
    { more: 1 },
  ];
  for (const more of refused)
    assert.equal(readBrowserPlaneStateResponse({ ...state, ...more }), null, JSON.stringify(more));
});

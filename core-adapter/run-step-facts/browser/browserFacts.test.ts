import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type AssistantRunBrowserActionFact,
  readAssistantRunBrowserActionFact,
  readAssistantRunBrowserCursorFrame,
} from './browserFacts.ts';
import { assistantRunBrowserActionOutcomeText } from './browserTexts.ts';

const tabRef = { tabId: 'tab-1', groupId: null };
const fact = {
  plane: 'in_app',
  tool: 'browser.click',
  kind: 'click',
  tabRef,
  url: 'https://example.com:8443/cart',
  label: '点击 Buy',
  seq: 100_000,
  outcome: 'done',
};
const point = { x: 0.5, y: 1 };
const rect = { x: -0.1, y: 0, width: 1.2, height: 3 };
const page = { class: 'captcha', httpStatus: null, suggestedAction: 'user_takeover' };

test('a browser action reads whole or not at all', () => {
  const readable: object[] = [
    {},
    { url: null, tabRef: null },
    { url: 'http://[::1]:5173/cart' },
    // An old page's apostrophe, in the name of its button.
    { label: 'Click Sam\u0092s shop' },
    { point, targetRef: 'e12', category: 'payment', confirmed: true, confirmedBy: 'judge' },
    { rect, page, reasonCode: 'tab_limit', outcome: 'failed' },
    { outcome: 'sensitive_field', sensitiveField: 'password' },
    { outcome: 'user_takeover', userTakeover: { reason: 'sign_in' } },
  ];
  for (const more of readable) {
    assert.deepEqual(
      readAssistantRunBrowserActionFact({ ...fact, ...more }),
      { ...fact, ...more },
      JSON.stringify(more),
    );
  }
  const refused: object[] = [
    { url: undefined },
    { url: 'https://example.com/?q=1' },
    { url: 'https://me@example.com/' },
    { url: `https://example.com/${'x'.repeat(300)}` },
    { tabRef: { tabId: 'tab-1' } },
    { seq: 0 },
    { seq: 100_001 },
    { label: 'two\nlines' },
    { point, rect },
    { point: { x: 1.1, y: 0 } },
    { rect: null },
    { page: { class: 'captcha', httpStatus: null } },
    { outcome: 'sensitive_field' },
    { sensitiveField: 'password' },
    { outcome: 'failed', userTakeover: { reason: 'sign_in' } },
    { typed: 'hunter2' },
  ];
  for (const more of refused) {
    assert.equal(readAssistantRunBrowserActionFact({ ...fact, ...more }), null, JSON.stringify(more));
  }
});

test('the outcome is told in words that no page can bend', () => {
  const granted = { confirmed: true, confirmedBy: 'task_site_grant' };
  const grant = "Ran under this task's grant";
  const cases: [object, string | null][] = [
    [{}, null],
    [{ category: 'payment' }, null],
    [{ confirmed: true, category: 'payment', confirmedBy: 'judge' }, 'Confirmed once · Payment'],
    [{ confirmed: true, confirmedBy: 'full_access' }, 'Ran under full access'],
    [{ ...granted, url: 'HTTPS://10.0.0.7:8443/cart' }, `${grant} · 10.0.0.7`],
    [{ ...granted, url: null }, grant],
    [{ ...granted, url: 'http://[::1]:5173/cart' }, `${grant} · [::1]`],
    [{ ...granted, url: 'https://Medium.com/@bank.example/x' }, `${grant} · medium.com`],
    [{ ...granted, url: 'https://evil.example\\@bank.example/' }, `${grant} · evil.example`],
    [{ ...granted, url: 'https://bank.example@evil.example/' }, `${grant} · evil.example`],
    [{ outcome: 'sensitive_field', sensitiveField: 'one_time_code' }, 'You enter the one-time code on the page'],
    [{ outcome: 'user_takeover' }, 'You took over'],
    [{ outcome: 'user_takeover', userTakeover: { reason: 'sign_in' } }, 'Your turn · the page asks you to sign in'],
    [{ outcome: 'refused' }, 'Blocked'],
    [{ outcome: 'refused', reasonCode: 'constructor' }, 'Blocked'],
    [{ outcome: 'refused', reasonCode: 'url_policy' }, 'Blocked: this address is not allowed'],
    [{ outcome: 'of_a_newer_core' }, null],
  ];
  for (const [more, en] of cases) {
    const text = assistantRunBrowserActionOutcomeText({ ...fact, ...more } as AssistantRunBrowserActionFact);
    assert.equal(text?.en ?? null, en);
  }
  assert.equal(assistantRunBrowserActionOutcomeText(null), null);
});

test('a cursor frame starts anywhere, and one that is malformed moves nothing', () => {
  const frame = {
    type: 'browser.action.cursor',
    runId: 'r',
    tabRef,
    seq: 1,
    kind: 'move',
    to: point,
    label: '悬停',
    at: '2026-01-01T00:00:00.000Z',
    afterSeq: 0,
  };
  assert.deepEqual(readAssistantRunBrowserCursorFrame(frame), { ...frame, from: null });
  assert.deepEqual(readAssistantRunBrowserCursorFrame({ ...frame, from: point }), { ...frame, from: point });
  for (const more of [
    { afterSeq: -1 },
    { to: null },
    { from: {} },
    { tabRef: null },
    { eventId: 'e' },
    { runId: '' },
  ]) {
    assert.equal(readAssistantRunBrowserCursorFrame({ ...frame, ...more }), null, JSON.stringify(more));
  }
});

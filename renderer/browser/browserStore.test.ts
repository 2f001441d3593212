import assert from 'node:assert/strict';
import test from 'node:test';
import type { InAppBrowserSnapshot } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { createFakeApi } from '../testing/fakeApi.ts';

Object.assign(globalThis, { veskbrell: createFakeApi({}).api, addEventListener() {} });
const { askingTab, pageName } = await import('./browserStore.ts');

test('a question is about the page in which its run waits, and about none where several do', () => {
  const held = (...marks: [runId: string | null, state: string][]) => {
    const tabs = marks.map(([runId, state], at) => ({ host: `${at}.example`, controlled: { runId, state } }));
    return { tabs } as unknown as InAppBrowserSnapshot;
  };
  const cases: [InAppBrowserSnapshot, string | null, string | undefined][] = [
    [held(['other', 'confirm'], ['run', 'operating'], ['run', 'confirm']), 'run', '2.example'],
    [held(['run', 'confirm'], ['run', 'confirm']), 'run', undefined],
    [held([null, 'confirm']), null, undefined],
  ];
  for (const [snapshot, runId, host] of cases) assert.equal(askingTab(snapshot, runId)?.host, host);
});

test('a page is called as it says, unless nobody could read that', () => {
  const cases = [
    ['Timetable\n2026', 'Timetable 2026'],
    ['\u200b \u202e', 'ferry.example'],
    ['', 'ferry.example'],
  ] as const;
  for (const [title, name] of cases) assert.equal(pageName({ title, host: 'ferry.example' }), name);
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type LiveRun, newLiveRun } from '../chat/state/liveRun.ts';
import { createFakeApi } from '../testing/fakeApi.ts';

test('who looks at a page as it was before its change is left there', async () => {
  const { api, emit } = createFakeApi();
  const document = { addEventListener() {}, querySelector: () => null };
  Object.assign(globalThis, { veskbrell: api, addEventListener() {}, document });
  const { pointing, showInstead } = await import('./pointed.ts');
  const { panes } = await import('../page/openView.ts');
  const { chats } = await import('../chat/state/stores.ts');
  const { POINTING_OWNER } = await import('./pointing.ts');
  const version = (artifactVersionId: string) => ({ artifactId: 'a', artifactVersionId, title: 'Page', files: [] });
  const [before, after] = [version('v1'), version('v2')];
  const shown = () => panes.of('c').tabs[0]?.ref;
  const tell = () =>
    emit('conversation:artifact', { sessionId: 'c', message: { runId: 'r', assistantArtifact: after } } as never);
  panes.open('c', 'artifact', before);
  pointing.start({ ...before, chat: 'c' });
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const viewport = { width: 1, height: 1, scrollX: 0, scrollY: 0 };
  pointing.hear({ type: 'selection', selection: { kind: 'element', selector: 'h1', text: '', rect, viewport } });
  pointing.act({ ownerId: POINTING_OWNER, type: 'submit', text: 'Shorter' });
  const run = { ...newLiveRun('r'), run: { runId: 'r', pending: true } as LiveRun['run'] };
  chats.change('c', () => ({ runs: new Map([['r', run]]) }));
  tell();
  assert.deepEqual(shown(), after);
  showInstead(after, before);
  tell();
  assert.deepEqual(shown(), before);
});

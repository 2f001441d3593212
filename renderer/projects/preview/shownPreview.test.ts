import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeApi } from '../../testing/fakeApi.ts';

const { api, answers, asked } = createFakeApi();
Object.assign(globalThis, { veskbrell: api, addEventListener() {} });

test('a project whose files Core has needs no Runner for its preview', async () => {
  const gone = { ok: false as const, code: 'runner_unavailable' };
  Object.assign(answers, { 'localRunner:listBindings': () => [], 'localRunner:listPreviews': () => gone });
  const { openPreview } = await import('./shownPreview.ts');
  assert.deepEqual(await openPreview({ projectId: 'project_a' }), { success: false, code: 'no_folder' });
  const named = await openPreview({ projectId: 'project_a', previewId: 'preview_a' });
  assert.equal('code' in named && named.code, 'runner_unavailable');
});

test('the one view shows what is in sight, however late another page comes, and closes with its own tab', async () => {
  const { closePreview, openPreview } = await import('./shownPreview.ts');
  const late = Promise.withResolvers<void>();
  const [slow, quick] = ['preview_slow', 'preview_quick'].map(previewId => ({ previewId }));
  const served = [slow, quick].map(one => ({ ...one, kind: 'dev_server', rootId: null }));
  let looks = 0;
  Object.assign(answers, {
    'localRunner:listPreviews': async () => {
      if (looks++ === 0) await late.promise;
      return { ok: true, value: served };
    },
    'localRunner:openPreview': (previewId: string) => ({
      ok: true,
      value: { status: 'loading', previewId, code: null },
    }),
    'localRunner:closePreview': () => ({}),
  });
  const first = openPreview(slow);
  await openPreview(quick);
  late.resolve();
  await first;
  closePreview(slow);
  closePreview(quick);
  const done = asked.filter(([channel]) => /(?:open|close)Preview/.test(channel));
  assert.deepEqual(done, [['localRunner:openPreview', 'preview_quick'], ['localRunner:closePreview']]);
});

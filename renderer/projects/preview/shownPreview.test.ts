import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeApi } from '../../testing/fakeApi.ts';

test('a project whose files Core has needs no Runner for its preview', async () => {
  const gone = { ok: false as const, code: 'runner_unavailable' };
  const { api } = createFakeApi({ 'localRunner:listBindings': () => [], 'localRunner:listPreviews': () => gone });
  Object.assign(globalThis, { veskbrell: api, addEventListener() {} });
  const { openPreview } = await import('./shownPreview.ts');
  assert.deepEqual(await openPreview({ projectId: 'project_a' }), { success: false, code: 'no_folder' });
  const named = await openPreview({ projectId: 'project_a', previewId: 'preview_a' });
  assert.equal('code' in named && named.code, 'runner_unavailable');
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeApi } from '../testing/fakeApi.ts';

test('a page that is closed is open no more, however long Core takes to hear of it', async () => {
  const { api, emit } = createFakeApi({ 'preview:desktopClose': () => new Promise(() => {}) });
  Object.assign(globalThis, { veskbrell: api, addEventListener() {} });
  const { closePreview, finishedPage } = await import('./shownPreview.ts');
  emit('preview:desktopState' as never, { status: 'open', mode: 'artifact', artifactId: 'a' } as never);
  closePreview({ mode: 'artifact', artifactId: 'b' });
  closePreview({ mode: 'workspace', projectId: 'a' });
  assert.equal(finishedPage.shown.get().now?.status, 'open');
  closePreview({ mode: 'artifact', artifactId: 'a' });
  assert.equal(finishedPage.shown.get().now, null);
});

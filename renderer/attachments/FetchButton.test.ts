import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { createFakeApi } from '../testing/fakeApi.ts';

test('a picture that could not be fetched is not taken for one that was', async () => {
  const code = 'attachment_download_disk_full';
  const { api } = createFakeApi({ 'attachment:download': () => ({ success: false, code }) });
  Object.assign(globalThis, { veskbrell: api, addEventListener() {} });
  const { download } = await import('./state/downloads.ts');
  const { FetchButton } = await import('./FetchButton.tsx');
  const file = { attachmentId: 'a', name: 'Kitchen.jpg' };
  await download(file, 'c');
  assert.match(renderToStaticMarkup(createElement(FetchButton, { file })), /role="alert">[^<]*disk/i);
});

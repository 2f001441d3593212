import assert from 'node:assert/strict';
import { test } from 'node:test';
import { givenFiles } from './givenFiles.ts';

test('a picture of an office program is pasted as a picture, and its text as text', () => {
  const picture = new File(['bytes'], 'image.png', { type: 'image/png' });
  const filesBeside = (texts: Record<string, string>) => {
    const given = {
      items: [{ kind: 'file', getAsFile: () => picture }],
      types: [...Object.keys(texts), 'Files'],
      getData: (type: string) => texts[type] ?? '',
    };
    return givenFiles(given as unknown as DataTransfer).files.length;
  };
  const html = { 'text/html': '<p>' };
  assert.equal(filesBeside({ ...html, 'text/plain': ' \r\n' }), 1);
  assert.equal(filesBeside(html), 1);
  assert.equal(filesBeside({ ...html, 'text/plain': 'A cell' }), 0);
});

import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { inlineDocument } from './inlineDocument.ts';

test('a document runs its own script and style, and reaches nothing', () => {
  const parts = { body: '<p>Hi</p>', style: 'p{color:red}', script: 'one()\r\ntwo()', title: 'A & "B"' };
  const { html, scriptHash, styleHash, address } = inlineDocument(parts);
  // The engine sees single line feeds.
  assert.equal(scriptHash, `sha256-${createHash('sha256').update('one()\ntwo()').digest('base64')}`);
  assert.ok(
    html.includes(
      `content="default-src 'none'; script-src '${scriptHash}'; style-src '${styleHash}'; img-src 'none'; ` +
        `connect-src 'none'; form-action 'none'; base-uri 'none'; frame-ancestors 'none'"`,
    ),
  );
  assert.equal(decodeURIComponent(address.slice(address.indexOf(',') + 1)), html);
  assert.throws(() => inlineDocument({ ...parts, script: '"</script><img>"' }));
});

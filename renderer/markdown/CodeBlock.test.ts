import assert from 'node:assert/strict';
import test from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { CodeBlock } from './CodeBlock.tsx';

test('a long text is whole on the page, and makes no element of each of its lines', () => {
  const code = Array.from({ length: 65_000 }, (_, at) => (at % 200 === 199 ? '' : `line ${at}`)).join('\n');
  const markup = renderToStaticMarkup(createElement(CodeBlock, { code, language: 'ts' }));
  const shown = /<code>(.*)<\/code>/s.exec(markup)![1]!;
  assert.equal(shown.replace(/<[^>]*>/g, ''), `${code}\n`);
  // There were hundreds of thousands, and the window stood still for seconds.
  assert.ok(shown.split('<div').length < 1_000);
});

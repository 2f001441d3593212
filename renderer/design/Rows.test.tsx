import assert from 'node:assert/strict';
import test from 'node:test';
import { renderToStaticMarkup } from 'react-dom/server';
import { Button } from './Button.tsx';
import { Row } from './Rows.tsx';

test('a button of a row says which row it belongs to, unless its name does', () => {
  const markup = renderToStaticMarkup(
    <Row title="The club">
      <Button>View</Button>
      <Button aria-label="Undo a.txt">Undo</Button>
    </Row>,
  );
  const [, titleId] = /id="([^"]+)"[^>]*>The club</.exec(markup)!;
  const described = [...markup.matchAll(/<button[^>]*>/g)].map(([one]) => /aria-describedby="([^"]+)"/.exec(one)?.[1]);
  assert.deepEqual(described, [titleId, undefined]);
});

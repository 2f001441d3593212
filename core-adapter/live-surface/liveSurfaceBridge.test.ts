import assert from 'node:assert/strict';
import test from 'node:test';
import {
  createLiveSurfaceEditId,
  LIVE_SURFACE_EDIT_HTML_LIMIT,
  liveSurfaceEditMessage,
  liveSurfaceReadyProtocol,
  parseLiveSurfaceEditAck,
  parseLiveSurfaceScroll,
  parseLiveSurfaceSelection,
} from './liveSurfaceBridge.ts';

const viewport = { width: 800, height: 600, scrollX: 0, scrollY: 0 };
const rect = { x: 0.6, y: 0, width: 0.4005, height: 0.5 };
const element = { kind: 'element', selector: 'main > p', text: 'Words', rect, viewport };
const region = { ...element, kind: 'region', selector: '', text: '' };
const hits = (count: number) => ({ selector: 'main', hits: Array.from({ length: count }, () => 'p'), rect });

test('what a page says was selected is read with care', () => {
  for (const [change, read] of [
    [
      { tagName: '', role: 'button', more: 1 },
      { ...element, role: 'button' },
    ],
    [{ tagName: 'H1' }, null],
    [{ tagName: 5 }, null],
    [{ selector: '' }, null],
    [{ rect: { ...rect, width: 0 } }, null],
    [{ rect: { ...rect, width: 0.402 } }, null],
    [{ viewport: { ...viewport, width: 0 } }, null],
    [
      { ...region, region: hits(12) },
      { ...region, region: hits(12) },
    ],
    [{ ...region, region: hits(13) }, region],
    [{ ...region, text: 'Words' }, null],
    [{ ...region, tagName: 'p' }, null],
    [{ ...region, tagName: null }, null],
  ] as const) {
    assert.deepEqual(parseLiveSurfaceSelection({ ...element, ...change }), read, JSON.stringify(change));
  }
  assert.deepEqual(parseLiveSurfaceScroll({ y: 1 }), { x: 0, y: 1 });
  assert.equal(parseLiveSurfaceScroll({ x: 0, y: 1.1 }), null);
});

test('an edit goes out in the form of the page, or not at all', () => {
  const editId = createLiveSurfaceEditId();
  const selector = 'main > p';
  const preview = { type: 'edit.preview', editId, selector, seq: 0, html: '<b>x</b>', final: false };
  for (const [input, message] of [
    [
      { type: 'edit.begin', editId, selector },
      { type: 'edit.begin', selector, seq: 7 },
    ],
    [preview, { type: 'edit.preview', selector, html: '<b>x</b>', seq: 7 }],
    [{ ...preview, html: 'x'.repeat(LIVE_SURFACE_EDIT_HTML_LIMIT + 1) }, null],
    [{ ...preview, editId: 'seven-7' }, null],
    [
      { type: 'edit.end', editId, selector, status: 'cancelled' },
      { type: 'edit.end', selector, status: 'failed', seq: 7 },
    ],
    [{ type: 'edit.end', editId, selector: 'a\u0000', status: 'success' }, null],
    [{ type: 'connect', editId, selector }, null],
  ] as const) {
    assert.deepEqual(liveSurfaceEditMessage(input, 7), message, JSON.stringify(input));
  }
  const ack = { type: 'preview', seq: 3, selector, ok: false, reason: 'tired' };
  assert.deepEqual(parseLiveSurfaceEditAck(ack), { op: 'preview', seq: 3, selector, ok: false, reason: null });
  assert.equal(parseLiveSurfaceEditAck({ ...ack, ok: 'yes' }), null);
  const ready = { protocolVersion: 2, edit: true };
  assert.equal(liveSurfaceReadyProtocol(ready, 'vesk.core.live_surface.v2'), 2);
  assert.equal(liveSurfaceReadyProtocol(ready, 'vesk.core.live_surface.v1'), 1);
  assert.equal(liveSurfaceReadyProtocol({ protocolVersion: 2 }), 1);
});

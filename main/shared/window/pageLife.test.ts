import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { pageLife } from './pageLife.ts';

function page(isDestroyed = false) {
  return Object.assign(new EventEmitter(), { isDestroyed: () => isDestroyed });
}

test('a page ends with each load, with its process and with its window', () => {
  const contents = page();
  const first = pageLife(contents);
  assert.equal(pageLife(contents), first);
  contents.emit('did-start-navigation', { isMainFrame: false, isSameDocument: false });
  contents.emit('did-start-navigation', { isMainFrame: true, isSameDocument: true });
  assert.equal(first.aborted, false);
  const ends = [['did-start-navigation', 'navigation'] as const, ['render-process-gone', 'renderer_gone'] as const];
  for (const [event, reason] of [...ends, ['destroyed', 'window_closed'] as const]) {
    const life = pageLife(contents);
    assert.equal(life.aborted, false);
    contents.emit(event, { isMainFrame: true, isSameDocument: false });
    assert.equal(life.reason, reason);
  }
  assert.equal(pageLife(contents).aborted, true, 'a closed page stays closed');
  assert.equal(pageLife(page(true)).reason, 'window_closed');
  assert.equal(contents.eventNames().length, 3);
});

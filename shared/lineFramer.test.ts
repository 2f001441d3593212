import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LineFramer } from './lineFramer.ts';

const bytes = (text: string) => new TextEncoder().encode(text);

test('however the bytes are cut, the lines are the same', () => {
  const text = '{"a":"你好 🎉"}\r\n\n\uFEFFsecond\nhalf';
  for (let size = 1; size <= bytes(text).length; size++) {
    const framer = new LineFramer();
    const lines: string[] = [];
    for (let at = 0; at < bytes(text).length; at += size) lines.push(...framer.push(bytes(text).slice(at, at + size)));
    assert.deepEqual(lines, ['{"a":"你好 🎉"}\r', '', '\uFEFFsecond'], `in pieces of ${size}`);
    assert.equal(framer.rest(), 'half');
    assert.equal(framer.rest(), '');
  }
});

test('the bound counts the bytes of the open line only', () => {
  const framer = new LineFramer(6);
  assert.deepEqual(framer.push(bytes('a line that ends may be longer\n你')), ['a line that ends may be longer']);
  assert.deepEqual(framer.push(bytes('好')), []);
  assert.equal(framer.isTooLong, false);
  assert.deepEqual(framer.push(bytes('\nsecond\nthird..')), ['你好', 'second']);
  assert.equal(framer.isTooLong, true);
  assert.deepEqual(framer.push(bytes('\nnothing more\n')), []);
  assert.equal(framer.rest(), '');
});

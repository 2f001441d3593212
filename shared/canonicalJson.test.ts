import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canonicalJson } from './canonicalJson.ts';

test('the same value has one text', () => {
  const cases: [unknown, string][] = [
    [{ b: 1, a: [true, null], c: undefined }, '{"a":[true,null],"b":1}'],
    [{ b: [1, { a: null }], a: 'x\n你' }, '{"a":"x\\n你","b":[1,{"a":null}]}'],
    [[undefined, null, 2], '[null,null,2]'],
    [undefined, 'null'],
    // By code unit, never by language, and numbers are names like others.
    [{ 10: 0, 9: 0, ä: 0, a: 0, Z: 0 }, '{"10":0,"9":0,"Z":0,"a":0,"ä":0}'],
  ];
  for (const [value, text] of cases) assert.equal(canonicalJson(value), text, JSON.stringify(value));
});

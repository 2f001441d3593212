import assert from 'node:assert/strict';
import { test } from 'node:test';
import { skillNameOf } from './skillText.ts';

test('a skill is named in plain letters, and none of them is lost', () => {
  for (const [title, name] of [
    ['Minutes of a meeting', 'minutes-of-a-meeting'],
    ['Über Grüße 2!', 'uber-grusse-2'],
    ['SMØRREBRØD à la Łódź', 'smorrebrod-a-la-lodz'],
    ['会议纪要', ''],
  ] as const) {
    assert.equal(skillNameOf(title), name);
  }
});

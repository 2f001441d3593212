import assert from 'node:assert/strict';
import test from 'node:test';
import { TestClock } from '../../shared/testClock.ts';
import { createFakeKeptValues } from '../testing/fakeShelf.ts';
import { createPanes } from './panes.ts';

function setUp(kept = createFakeKeptValues()) {
  const panes = createPanes({ kept, clock: new TestClock(), wishOf: kind => (kind === 'site' ? 680 : 440) });
  panes.enter('lena');
  const kinds = (home: string) => panes.of(home).tabs.map(({ kind, isNew }) => (isNew ? `${kind}*` : kind));
  return { panes, kinds, kept };
}

test('a view has one tab, the tabs belong to their chat, and they are there again after a restart', () => {
  const { panes, kinds, kept } = setUp();
  panes.open('c1', 'site', { address: 'a' });
  panes.open('c1', 'notes');
  panes.open('c1', 'site', { address: 'a' });
  panes.open('c2', 'notes');
  assert.deepEqual(kinds('c1'), ['site', 'notes']);
  assert.equal(panes.of('c1').shown, 0);
  panes.flush();

  const later = setUp(kept);
  assert.deepEqual(later.kinds('c1'), ['site', 'notes']);
  assert.equal(later.panes.of('c1').isOpen, true);
  later.panes.enter('bo');
  assert.deepEqual(later.kinds('c1'), []);
});

test('going from tab to tab moves nothing, and a pane that was closed begins anew', () => {
  const { panes } = setUp();
  panes.open('c1', 'notes');
  panes.open('c1', 'site');
  panes.show('c1', 0);
  assert.equal(panes.of('c1').wish, 680);
  panes.toggle('c1');
  panes.toggle('c1');
  assert.equal(panes.of('c1').wish, 440);
});

test('closing a tab leaves the one in sight where it is, and the last one takes the pane along', () => {
  const { panes, kinds } = setUp();
  for (const ref of ['a', 'b', 'c']) panes.open('c1', 'notes', ref);
  panes.close('c1', 0);
  assert.equal(panes.of('c1').tabs[panes.of('c1').shown]?.ref, 'c');
  panes.drop('notes', 'c');
  assert.equal(panes.of('c1').shown, 0);
  panes.drop('notes', 'b');
  assert.deepEqual([kinds('c1'), panes.of('c1').isOpen], [[], false]);
});

test('what opens by itself disturbs nobody', () => {
  const { panes, kinds } = setUp();
  const of = (runId: string, isInSight = true) => ({ runId, isInSight });
  panes.bring('c1', 'site', 'a', of('run1'));
  assert.deepEqual([kinds('c1'), panes.of('c1').isOpen], [['site'], true], 'once an answer it shows at once');
  panes.bring('c1', 'site', 'b', of('run2'));
  assert.equal(panes.of('c1').shown, 0, 'not while something else is looked at');
  panes.toggle('c1');
  panes.bring('c1', 'notes', null, of('run1'));
  assert.equal(panes.of('c1').isOpen, false, 'not a second time');
  panes.bring('c2', 'site', 'a', of('run3', false));
  assert.equal(panes.of('c2').isOpen, false, 'not in a chat out of sight');
  assert.deepEqual(kinds('c1'), ['site', 'site*', 'notes*']);
  panes.show('c1', 1);
  assert.deepEqual(kinds('c1'), ['site', 'site', 'notes*']);
});

test('the tabs of a new chat go on with its conversation', () => {
  const { panes, kinds } = setUp();
  panes.open('', 'notes');
  panes.move('', 'c1');
  assert.deepEqual([kinds(''), kinds('c1')], [[], ['notes']]);
});

test('what a view showed goes on as another one in the same place, and never twice', () => {
  const { panes, kinds } = setUp();
  const draft = { kind: 'draft', ref: 1 };
  const page = { kind: 'page', ref: { id: 'p' } };
  for (const home of ['c1', 'c2']) panes.open(home, 'draft', 1);
  panes.open('c1', 'notes');
  panes.open('c2', 'page', { id: 'p' });
  panes.become(draft, page);
  assert.deepEqual([kinds('c1'), kinds('c2'), panes.of('c1').shown], [['page', 'notes'], ['page'], 1]);
});

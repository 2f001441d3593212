import assert from 'node:assert/strict';
import { test } from 'node:test';
import { focusOfNode, readNeighborhood } from './wiki.ts';

const id = (at: number) => `kg_node_${String(at).padStart(32, '0')}`;
const node = (at: number, kind = 'note') => ({ nodeId: id(at), kind, label: `n${at}` });
const edge = (from: number, to: number) => ({ from: id(from), to: id(to) });

test('what lies around a thing is told by its distance, also in a circle', () => {
  const edges = [edge(3, 2), edge(1, 2), edge(1, 3), edge(4, 3)];
  const read = readNeighborhood({ focusNodeId: id(1), nodes: [5, 4, 1, 3, 2, 2].map(at => node(at)), edges })!;
  assert.equal(read.center?.title, 'n1');
  assert.deepEqual(
    read.others.map(one => [one.title, one.steps]),
    [
      ['n3', 1],
      ['n2', 1],
      ['n4', 2],
      ['n5', Number.POSITIVE_INFINITY],
    ],
  );
  assert.deepEqual(readNeighborhood({ nodes: [] }), { center: null, others: [], truncated: false });
  assert.equal(readNeighborhood({}), undefined);
});

test('only what Core can be asked about leads on', () => {
  const of = { title: 'x' };
  assert.equal(focusOfNode({ ...of, id: id(1), kind: 'memory', ref: 'm1' }), `node:${id(1)}`);
  assert.equal(focusOfNode({ ...of, id: 'n1', kind: 'memory', ref: 'm1' }), 'memory:m1');
  assert.equal(focusOfNode({ ...of, id: 'n1', kind: 'memory' }), null);
});

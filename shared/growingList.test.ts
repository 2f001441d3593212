import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GrowingList, listSum } from './growingList.ts';

const numbers = (...items: number[]) => items.reduce((list, item) => list.with(item), new GrowingList<number>());

test('a list that grew shows what it had, also when two grew from one', () => {
  const two = numbers(1, 2);
  const three = two.with(3);
  const other = two.with(4);
  assert.deepEqual(
    [two, three, other].map(list => list.toArray()),
    [
      [1, 2],
      [1, 2, 3],
      [1, 2, 4],
    ],
  );
  assert.deepEqual([two.at(-1), two.at(2), two.at(-3), two.slice(1, 9)], [2, undefined, undefined, [2]]);
  assert.deepEqual(
    [[...two], [...three.backwards()]],
    [
      [1, 2],
      [3, 2, 1],
    ],
  );
  assert.deepEqual([three.since(two), other.since(three), two.since(two)], [[3], [4], []]);
});

test('a longer list is summed up by its new items, and a shorter one as it was', () => {
  const looked: number[] = [];
  const sumOf = listSum(
    () => 0,
    (sum, item: number) => {
      looked.push(item);
      return sum + item;
    },
  );
  const two = numbers(1, 2);
  const four = two.with(3).with(4);
  assert.deepEqual([sumOf(two), sumOf(four), sumOf(four)], [3, 10, 10]);
  assert.deepEqual(looked, [1, 2, 3, 4]);
  assert.deepEqual([sumOf(two), sumOf(two.with(5)), sumOf(four)], [3, 8, 10]);
});

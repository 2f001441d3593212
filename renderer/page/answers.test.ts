import assert from 'node:assert/strict';
import { test } from 'node:test';
import { doneOnce, isSameWish, isSo, mayCome, newIn } from './answers.ts';

test('only the very same press is no second wish', () => {
  const close = (tab: string) => () => tab;
  const first = close('first');
  const cases: [one: unknown[], other: unknown[], isSame: boolean][] = [
    [[], [], true],
    [[{ runId: 'a' }, true], [{ runId: 'a' }, true], true],
    [[{ runId: 'a' }], [{ runId: 'b' }], false],
    [['a'], ['a', undefined], false],
    [[first], [first], true],
    // Two of them look alike as data, and close two tabs.
    [[first], [close('second')], false],
  ];
  for (const [one, other, isSame] of cases) assert.equal(isSameWish(one, other), isSame, JSON.stringify([one, other]));
});

test('something new is what was not there, whatever the others say by now', async () => {
  const before = [{ id: 'a', state: 'reading' }];
  const now = [{ id: 'a', state: 'ready' }];
  assert.equal(await newIn(before, async () => now), false);
  assert.deepEqual(await newIn(before, async () => [...now, { id: 'b', state: 'reading' }]), {
    id: 'b',
    state: 'reading',
  });
});

test('what may have been done already is looked for before it is sent again', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const at = { list: [] as string[], isAway: false, sent: 0 };
  const list = async () => (at.isAway ? null : at.list.map(name => ({ name })));
  async function press(wish: string, becomes: 'done' | 'lost' | 'never there' | 'refused') {
    const before = await list();
    const pressed = doneOnce(
      [wish],
      async () => {
        at.sent++;
        if (becomes === 'done' || becomes === 'lost') at.list.push(wish);
        return becomes === 'done'
          ? { success: true }
          : { success: false as const, ...(becomes === 'refused' ? { code: 'away' } : { unclear: true }) };
      },
      () => newIn(before, list),
    );
    let isOver = false;
    void pressed.finally(() => {
      isOver = true;
    });
    while (!isOver) {
      await new Promise(setImmediate);
      t.mock.timers.tick(1_000);
    }
    return pressed;
  }
  const unclear = { success: false, unclear: true };

  at.isAway = false;
  const first = press('boat', 'lost');
  at.isAway = true;
  assert.deepEqual(await first, unclear);
  assert.deepEqual(await press('boat', 'done'), unclear, 'Nobody could look: nothing is sent.');
  at.isAway = false;
  assert.deepEqual(await press('boat', 'done'), { name: 'boat' });
  assert.deepEqual([at.list, at.sent], [['boat'], 1]);
  assert.deepEqual(await press('boat', 'done'), { success: true }, 'By then it is another wish.');
  assert.equal(at.sent, 2);

  const second = press('sail', 'never there');
  at.isAway = true;
  assert.deepEqual(await second, unclear);
  at.isAway = false;
  assert.deepEqual(await press('sail', 'done'), { success: true });
  assert.equal(at.sent, 4, 'It was not there, so it was sent again.');

  const third = press('oar', 'lost');
  at.isAway = true;
  await third;
  await press('oar', 'done');
  assert.deepEqual(await press('oar', 'refused'), { success: false, code: 'away' }, 'Who insists is heard.');
  at.isAway = false;
  assert.deepEqual(await press('oar', 'done'), { name: 'oar' }, 'What was lost first is still looked for.');

  // Of credits, or a run of a routine, Core tells a moment later.
  const later = { sent: 0, shows: false, isAway: true };
  const look = async () => (later.isAway ? null : later);
  async function pay() {
    const find = () => mayCome(isSo(look, ({ shows }) => shows));
    const paid = doneOnce(['pay'], async () => ({ success: false as const, unclear: true, sent: ++later.sent }), find);
    for (let left = 20; left > 0; left--) {
      await new Promise(setImmediate);
      t.mock.timers.tick(1_000);
    }
    return paid;
  }
  await pay();
  await pay();
  assert.equal(later.sent, 1, 'Nobody could look: nothing is sent.');
  Object.assign(later, { isAway: false, shows: true });
  assert.deepEqual([await pay(), later.sent], [true, 1]);
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildRunTimelineTree,
  compareRunTimelineEntries,
  foldRunTimeline,
  type RunTimelineEntry,
  type RunTimelineFollowState,
  reduceRunTimelineFollow,
  runTimelineMarkdown,
  summarizeRunTimeline,
} from './runTimeline.ts';

type More = Partial<Omit<RunTimelineEntry, 'sort'>> & { seq?: number | null; segment?: number };
let arrivals = 0;
const entry = (key: string, { seq = null, segment, ...more }: More = {}): RunTimelineEntry => ({
  key,
  parentKey: null,
  kind: 'step',
  status: 'done',
  evidence: [],
  at: {},
  sort: { seq, arrival: ++arrivals, ...(segment !== undefined && { segment }) },
  ...more,
});
const shot = (key: string, more: More = {}) =>
  entry(key, { kind: 'screenshot', evidence: [{ kind: 'screenshot' }, { kind: 'page' }], ...more });

test('what happened first stands first, and what is not stored yet last', () => {
  const ordered = [
    entry('a', { seq: 1 }),
    entry('b', { seq: 2 }),
    entry('c', { seq: 2, segment: 0 }),
    entry('d', { seq: 2, segment: 1 }),
    entry('e', { seq: 2, segment: 1 }),
    entry('f', { seq: Number.NaN }),
    entry('g'),
  ];
  assert.deepEqual([...ordered].reverse().sort(compareRunTimelineEntries), ordered);
});

test('the start and the end of a step make one entry', () => {
  const started = entry('a', { seq: 3, status: 'running', at: { startedAtMs: 10, endedAtMs: 11 } });
  const between = entry('b', { seq: 4 });
  const ended = entry('a', { seq: 5, at: { startedAtMs: 12, endedAtMs: 20 } });
  const [first, second] = buildRunTimelineTree([started, between, ended]);
  assert.deepEqual(first?.entry, { ...ended, sort: started.sort, at: { startedAtMs: 10, endedAtMs: 20 } });
  assert.equal(second?.entry, between);
  const [late] = buildRunTimelineTree([entry('a', { at: { endedAtMs: 7 } }), entry('a', { seq: 5 })]);
  assert.deepEqual([late?.entry.sort.seq, late?.entry.at], [5, { endedAtMs: 7 }]);
});

test('entries stand under their step, one level deep', () => {
  const nodes = buildRunTimelineTree([
    entry('tool 2', { seq: 5, parentKey: 'step' }),
    entry('tool 1', { seq: 4, parentKey: 'step' }),
    entry('step', { seq: 6 }),
    entry('nested', { seq: 7, parentKey: 'tool 1' }),
    entry('lost', { seq: 8, parentKey: 'nowhere' }),
    entry('own', { seq: 9, parentKey: 'own' }),
  ]);
  const shown = nodes.map(({ entry, children }) => [entry.key, ...children.map(child => child.entry.key)]);
  assert.deepEqual(shown, [['step', 'tool 1', 'tool 2'], ['nested'], ['lost'], ['own']]);
});

test('entries of one group in a row fold, and screenshots in a row make a filmstrip', () => {
  const fold = (entries: RunTimelineEntry[], minimum?: number) =>
    foldRunTimeline(
      entries.map(one => ({ entry: one, children: [] })),
      { groupOf: ({ kind }) => (kind === 'step' ? null : kind), ...(minimum !== undefined && { minimum }) },
    );
  const shape = (entries: RunTimelineEntry[], minimum?: number) =>
    fold(entries, minimum).map(item =>
      item.type === 'entry' ? item.node.entry.key : [item.key, ...item.nodes.map(node => node.entry.key)],
    );
  const file = (key: string, more: More = {}) => entry(key, { kind: 'file', ...more });
  const read = (key: string) => entry(key, { kind: 'observe' });

  assert.deepEqual(shape([file('a'), file('b'), read('c'), file('d'), read('e'), read('f')]), [
    ...[['group:a', 'a', 'b'], 'c', 'd'],
    ['group:e', 'e', 'f'],
  ]);
  assert.deepEqual(shape([file('a'), file('b')], 3), ['a', 'b']);
  assert.deepEqual(shape([file('a'), read('b')], 1), ['a', 'b']);
  assert.deepEqual(shape([file('a'), file('b', { status: 'failed' }), file('c'), entry('d'), entry('e')]), [
    ...['a', 'b', 'c', 'd', 'e'],
  ]);
  assert.deepEqual(shape([file('a'), shot('b'), shot('c'), file('d'), shot('e')]), [
    ...['a', ['filmstrip:b', 'b', 'c'], 'd'],
    ['filmstrip:e', 'e'],
  ]);
  const [strip] = fold([shot('a'), shot('b')]);
  assert.equal(strip?.type === 'filmstrip' && strip.evidence.length, 4);
  const [group] = fold([
    file('a', { origin: { id: 1 } }),
    file('b', { origin: { id: 1 } }),
    file('c'),
    file('d', { origin: 2 }),
  ]);
  assert.deepEqual(group?.type === 'group' && [group.status, group.group, group.origins], [
    'done',
    'file',
    [{ id: 1 }, 2],
  ]);
});

test('the list follows its end until the user scrolls away', () => {
  const followed: RunTimelineFollowState = { following: true, unseen: 0 };
  const away: RunTimelineFollowState = { following: false, unseen: 2 };
  const scroll = (distanceFromBottom: number) => ({ type: 'user_scroll' as const, distanceFromBottom });
  const added = (count: number) => ({ type: 'entries_added' as const, count });
  assert.equal(reduceRunTimelineFollow(followed, scroll(48)), followed);
  assert.deepEqual(reduceRunTimelineFollow(followed, scroll(49)), { following: false, unseen: 0 });
  assert.equal(reduceRunTimelineFollow(away, scroll(49)), away);
  assert.deepEqual(reduceRunTimelineFollow(away, scroll(0)), followed);
  assert.equal(reduceRunTimelineFollow(followed, added(3)), followed);
  assert.deepEqual(reduceRunTimelineFollow(away, added(3)), { following: false, unseen: 5 });
  assert.equal(reduceRunTimelineFollow(away, added(0)), away);
  assert.deepEqual(reduceRunTimelineFollow(away, { type: 'jump_latest' }), followed);
});

test('a run is summed up by the last word on each of its entries', () => {
  const entries = [
    entry('a', { status: 'failed' }),
    entry('a'),
    entry('b', { parentKey: 'a' }),
    entry('c', { kind: 'command', status: 'failed' }),
    shot('d'),
  ];
  const none = { reflections: null, observed: null, files: null };
  assert.deepEqual(summarizeRunTimeline(entries, { elapsedMs: 0, spentMicroUsd: -1 }), {
    ...none,
    steps: 1,
    screenshots: 1,
    commands: 1,
    failed: 1,
    elapsedMs: 0,
    spentMicroUsd: null,
  });
  assert.equal(summarizeRunTimeline([entry('a')]).failed, null);
});

test('a timeline is copied as Markdown that its own texts cannot break', () => {
  const outputTail = `${'old\n'.repeat(3)}${'row\n'.repeat(18)}\`\`\`\nend\r\n`;
  const text = runTimelineMarkdown({
    header: ' Fixed\nthe build ',
    reason: 'It failed',
    entries: [
      { depth: 0, title: 'Look', detail: 'at it', status: 'done' },
      {
        depth: 1,
        title: '',
        detail: 'Run',
        status: 'failed',
        command: { line: 'echo  `date`\nls', outputTail },
        files: [{ path: 'a`b.ts', change: '+1' }, { path: 'c.ts' }],
        screenshots: ['The\npage'],
      },
    ],
    reply: ' Done.\n\nReally. ',
  });
  const expected = [
    ...['**Fixed the build**', '', '> It failed', '', '- ✓ Look · at it', '  - ✗ Run', "    `echo  'date' ls`"],
    ...['    ````', ...Array(18).fill('    row'), '    ```', '    end', '    ````'],
    ...["    - `a'b.ts` +1", '    - `c.ts`', '    - The page', '', '---', '', 'Done.', '', 'Really.', ''],
  ];
  assert.equal(text, expected.join('\n'));
  assert.equal(runTimelineMarkdown({ header: '', entries: [], reply: 'Done.' }), 'Done.\n');
  assert.equal(runTimelineMarkdown({ header: ' ', entries: [] }), '\n');
});

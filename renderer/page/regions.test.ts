import assert from 'node:assert/strict';
import test from 'node:test';
import { arrange, type Regions, type Wishes } from './regions.ts';

const usual: Wishes = { window: 1280, side: 260, isSideOpen: true, insists: false, pane: null };
const cases: [what: string, wishes: Partial<Wishes>, side: Regions['side'], pane: Regions['pane'], width: number][] = [
  ['no pane', {}, 'beside', 'none', 0],
  ['no room for the side', { window: 759 }, 'over', 'none', 0],
  ['side, page and document fit exactly', { pane: 560 }, 'beside', 'beside', 560],
  ['the browser folds the side', { pane: 680 }, 'folded', 'beside', 680],
  ['unless the person wants both', { pane: 680, insists: true }, 'beside', 'beside', 580],
  ['the page keeps its room', { window: 1000, pane: 680, isSideOpen: false }, 'over', 'beside', 560],
  ['a side that was hidden comes back beside the page', { pane: 440, isSideOpen: false }, 'hidden', 'beside', 440],
  ['the pane takes the place of the messages', { window: 799, pane: 440 }, 'over', 'alone', 799],
];
for (const [what, wishes, side, pane, paneWidth] of cases) {
  test(what, () => assert.deepEqual(arrange({ ...usual, ...wishes }), { side, pane, paneWidth }));
}

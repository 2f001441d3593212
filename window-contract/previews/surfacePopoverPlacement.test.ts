import assert from 'node:assert/strict';
import { test } from 'node:test';
import { placeSurfacePopover, surfaceAnchorFromRatio, surfacePopoverWidth } from './surfacePopoverPlacement.ts';

test('the field is as wide as the preview allows', () => {
  const widths = [1000, 800, 600, 300, 16, -5, Number.NaN].map(surfacePopoverWidth);
  assert.deepEqual(widths, [420, 353, 320, 284, 0, 0, 0]);
});

test('it stands beside its element where there is room, and never outside the preview', () => {
  const container = { width: 1000, height: 600 };
  const at = (x: number, y: number, width: number, height: number, popoverHeight = 160) => {
    const placed = placeSurfacePopover({ anchor: { x, y, width, height }, container, popoverHeight });
    return [placed.side, placed.left, placed.top];
  };
  assert.deepEqual(at(100, 100, 50, 20), ['below', 100, 128]);
  assert.deepEqual(at(900, 404, 50, 20), ['below', 572, 432], 'room equal to the need fits');
  assert.deepEqual(at(100, 405, 50, 20), ['above', 100, 237]);
  assert.deepEqual(at(100, 0, 200, 600), ['right', 308, 8]);
  assert.deepEqual(at(700, -50, 200, 900), ['left', 272, 8]);
  assert.deepEqual(at(-50, -50, 2000, 2000), ['overlap', 8, 432]);
  assert.deepEqual(at(0, 0, 0, 0, Number.NaN), ['below', 8, 8]);
  assert.deepEqual(surfaceAnchorFromRatio({ x: 0.5, y: Number.NaN, width: 0.1, height: 1 }, container), {
    x: 500,
    y: 0,
    width: 100,
    height: 600,
  });
});

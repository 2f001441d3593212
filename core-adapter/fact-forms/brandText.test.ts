import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  brandTextV1Current,
  brandTextV1Legacy,
  brandTextV1TableLegacy,
  currentBrandText,
  isBrandTextV1,
  restoreBrandText,
  withLegacyBrandText,
} from './brandText.ts';

const event = (publicDetail?: unknown) => ({ payload: { stepId: 's', ...(publicDetail ? { publicDetail } : {}) } });

test('one place of a fixed text changes', () => {
  for (const [current, legacy] of [
    ['VeskBrell is done; VeskBrell decides.', 'Vesk Core is done; VeskBrell decides.'],
    ['It failed; VeskBrell decides; VeskBrell does.', 'It failed; Core decides; VeskBrell does.'],
    ['Ask VeskBrell about it.', 'Ask VeskBrell about it.'],
    ['VeskBrell', 'VeskBrell'],
  ] as const) {
    assert.equal(brandTextV1Legacy(current), legacy);
    assert.equal(isBrandTextV1(legacy, current), true, legacy);
    assert.equal(isBrandTextV1(`${legacy} `, current), false, legacy);
  }
});

test('an event is checked in legacy words and kept in its own', () => {
  const current = event('VeskBrell is working.');
  const legacy = withLegacyBrandText(current);
  assert.deepEqual(legacy, event('Vesk Core is working.'));
  assert.deepEqual(restoreBrandText(legacy, current), current);
  for (const other of [event(), event('Ask VeskBrell about it.'), event(7), { payload: null }, null]) {
    assert.equal(currentBrandText(other), '', JSON.stringify(other));
    assert.equal(withLegacyBrandText(other), other);
    assert.equal(restoreBrandText(legacy, other), legacy, JSON.stringify(other));
  }
});

test('the table knows the fixed texts in both directions', () => {
  const current = 'VeskBrell is generating a structured document outline.';
  const legacy = brandTextV1TableLegacy(current);
  assert.equal(legacy, 'Vesk Core is generating a structured document outline.');
  assert.equal(brandTextV1Current(legacy), current);
  assert.equal(brandTextV1Current(current), current);
  assert.equal(brandTextV1TableLegacy('VeskBrell is new.'), 'VeskBrell is new.');
});

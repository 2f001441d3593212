import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../../shared/testing/until.ts';
import type { UntrustedPartition } from '../../shared/views/hardenedPartition.ts';
import { createCaptureWindow } from './captureWindow.ts';

test('pages are looked at one after the other, each with its own port alone, until nobody wants the picture', async () => {
  const opened: PromiseWithResolvers<void>[] = [];
  let row: UntrustedPartition | null = null;
  let openNow = 0;
  const heard = Promise.withResolvers<void>();
  const window = createCaptureWindow({
    decodePng: () => null,
    openPartition(given) {
      row = given;
      return { ready: async () => {}, wipe: async closed => void (await closed), watchOutcomes: () => () => {} };
    },
    openPage() {
      const load = Promise.withResolvers<void>();
      opened.push(load);
      assert.equal(++openNow, 1);
      heard.resolve();
      const page = {
        ask: () => load.promise,
        async close() {
          openNow = 0;
          load.reject(new Error('closed'));
        },
      };
      return { page: page as never, resize() {}, emulate() {} };
    },
  });
  const admits = (port: number) => row?.admits({ url: `http://127.0.0.1:${port}/a` } as never);
  const first = window.capture(new URL('http://127.0.0.1:4000/'));
  const second = window.capture(new URL('http://127.0.0.1:4001/'));
  await heard.promise;
  assert.deepEqual([admits(4_000), admits(4_001)], [true, false]);
  opened[0]!.reject(new Error('refused'));
  assert.equal(await first, 'unreachable');
  await until('The second page is opened', () => opened.length === 2);
  assert.deepEqual([admits(4_000), admits(4_001)], [false, true]);
  assert.equal(window.cancelPending(), 1);
  assert.equal(await second, null);
  assert.equal(admits(4_001), false);
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { windowChannels } from '../../../window-contract/channels.ts';
import { byteArray, request } from '../../../window-contract/requests/request.ts';
import { noteFound, noteLoss } from '../platform/lostAnswers.ts';
import { INVALID_ARGUMENTS, type RequestGuard, registerRequests, type TrustedRequests } from './requestRegistrar.ts';

test('a handler that fails answers a record, and gets no more than its arguments', async () => {
  const handlers = new Map<string, (event: string, ...args: unknown[]) => unknown>();
  const gate: TrustedRequests<string> = { handle: (channel, handler) => void handlers.set(channel, handler) };
  const seen: unknown[][] = [];
  registerRequests(gate, {
    'run:get': (event, ...args) => {
      seen.push([event, ...args]);
      throw new Error('Not now.');
    },
    'dialog:confirmChoice': async () => {
      throw new Error('No box can be shown.');
    },
    'hot:ready': () => true,
  });
  assert.deepEqual(await handlers.get('run:get')?.('event', 'run-1', 'more'), { success: false, error: 'Not now.' });
  assert.deepEqual(seen, [['event', 'run-1']]);
  // Any record would be taken for a yes.
  const choice = { message: 'Delete it?', confirmLabel: 'Delete' };
  await assert.rejects(async () => handlers.get('dialog:confirmChoice')?.('event', choice), /No box/);
  await assert.rejects(async () => handlers.get('hot:ready')?.('event', 5), /request_arguments_invalid/);
  assert.equal(INVALID_ARGUMENTS.success, false);
});

test('a failure says when it may have been done all the same', async () => {
  const ends: [object, work: () => void, expected: object][] = [
    [{ success: false, status: 503 }, noteLoss, { success: false, status: 503, unclear: true }],
    [
      { ok: false, code: 'runner_request_timeout' },
      noteLoss,
      { ok: false, code: 'runner_request_timeout', unclear: true },
    ],
    [{ success: true }, noteLoss, { success: true }],
    [{ success: false }, () => [noteLoss(), noteFound()], { success: false }],
    [{ success: false }, () => {}, { success: false }],
  ];
  for (const [answer, work, expected] of ends) {
    let handler: (event: string, ...args: unknown[]) => unknown = () => {};
    registerRequests<string>(
      { handle: (_, one) => void (handler = one) },
      {
        'run:get': async () => {
          await Promise.resolve();
          work();
          return answer as never;
        },
      },
    );
    assert.deepEqual(await handler('page', 'run-1'), expected);
  }
});

test('a guarded request is answered only where its guard admits the sender', async () => {
  const row = windowChannels['run:get'] as { guarded?: boolean };
  row.guarded = true;
  try {
    const answers = async (guard?: RequestGuard<string>) => {
      let answer: unknown;
      const gate: TrustedRequests<string> = { handle: (_, handler) => void (answer = handler('page', 'run-1')) };
      registerRequests(gate, { 'run:get': () => ({ success: true }) }, guard);
      return answer;
    };
    const refusal = { ok: false, success: false, code: 'ipc_sender_untrusted' };
    assert.partialDeepStrictEqual(await answers(), refusal);
    assert.partialDeepStrictEqual(await answers({ admits: () => Promise.reject(new Error('gone')) }), refusal);
    assert.deepEqual(await answers({ admits: () => false, refused: channel => `not ${channel}` }), 'not run:get');
    assert.deepEqual(await answers({ admits: async page => page === 'page' }), { success: true });
  } finally {
    delete row.guarded;
  }
});

test('bytes come as bytes, and not too many', () => {
  const row = request<[piece: Uint8Array], void>()(byteArray(4));
  const piece = new Uint8Array(4);
  assert.equal(row.readArguments([piece])?.[0], piece);
  for (const wrong of [new Uint8Array(5), [1, 2], 'text', piece.buffer, undefined]) {
    assert.equal(row.readArguments([wrong]), undefined, String(wrong));
  }
});

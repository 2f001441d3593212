import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type RpcMessage,
  readRpcMessage,
  rpcMethodNotFound,
  rpcNotification,
  rpcRefusal,
  rpcRequest,
  rpcResult,
} from './jsonRpc.ts';

const error = (fields: object) => ({ rpcCode: null, reason: null, message: '', data: null, ...fields });

test('what a line says', () => {
  const cases: [string, RpcMessage | null][] = [
    [rpcRequest(1, 'a.b'), { kind: 'request', id: 1, method: 'a.b', params: {} }],
    [rpcRequest('x', 'a', { k: 1 }), { kind: 'request', id: 'x', method: 'a', params: { k: 1 } }],
    [rpcNotification('n'), { kind: 'notification', method: 'n', params: {} }],
    ['{"method":"n","id":null}', { kind: 'notification', method: 'n', params: undefined }],
    [rpcResult(2, undefined), { kind: 'result', id: 2, result: null }],
    ['{"id":2}', { kind: 'result', id: 2, result: undefined }],
    ['{"id":2,"error":"text","result":3}', { kind: 'result', id: 2, result: 3 }],
    [rpcMethodNotFound(3), { kind: 'error', id: 3, error: error({ rpcCode: -32601, message: 'Method not found' }) }],
    [
      rpcRefusal(3, 'too_late', { details: 1 }),
      {
        kind: 'error',
        id: 3,
        error: { rpcCode: -32000, reason: 'too_late', message: 'too_late', data: { details: 1, code: 'too_late' } },
      },
    ],
    [
      '{"id":3,"error":{"code":"5","message":7,"data":{"code":"not a code"}}}',
      { kind: 'error', id: 3, error: error({ data: { code: 'not a code' } }) },
    ],
    ['{"id":true,"result":1}', null],
    ['[1]', null],
    ['', null],
    ['{"id":', null],
  ];
  for (const [line, message] of cases) assert.deepEqual(readRpcMessage(line), message, line);
});

test('a message is one line, whatever it carries', () => {
  assert.equal(
    rpcRequest(1, 'a', { text: 'x\ny' }),
    '{"jsonrpc":"2.0","id":1,"method":"a","params":{"text":"x\\ny"}}\n',
  );
});

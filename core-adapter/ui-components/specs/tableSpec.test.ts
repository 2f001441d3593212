import assert from 'node:assert/strict';
import test from 'node:test';
import { readTableSpec, streamedTableColumns } from './tableSpec.ts';

const column = { key: 'total', label: 'Total', type: 'number' };
const table = { kind: 'table', columns: [column] };

test('a table stands on its columns and loses what only dresses it', () => {
  const plain = { ...column, align: null, format: null };
  for (const [sent, read] of [
    [{}, { columns: [plain], rows: null }],
    [{ rows: null }, null],
    [{ rows: [5] }, null],
    [{ rows: Array.from({ length: 2_001 }, () => ({})) }, null],
    [{ columns: [] }, null],
    [{ columns: [column, column] }, null],
    [
      { rows: [{ total: 1, list: [] }], presentation: {} },
      { columns: [plain], rows: [{ total: 1 }] },
    ],
    [
      { columns: [{ ...column, align: 'diagonal', format: 'fixed:7', width: 'x', semantic: 'excerpt' }] },
      { columns: [plain], rows: null },
    ],
    [
      { columns: [{ ...column, type: 'boolean', semantic: 'excerpt', format: 'currency:EUR' }] },
      { columns: [{ ...plain, type: 'boolean', semantic: 'excerpt', format: 'currency:EUR' }], rows: null },
    ],
    [
      { presentation: { profile: 'x', sources: [{ id: 's', label: 'S' }, { id: 's', label: 'T' }, 5] } },
      {
        columns: [plain],
        rows: null,
        presentation: { profile: null, sources: [{ id: 's', label: 'S', version: null }] },
      },
    ],
  ]) {
    assert.deepEqual(readTableSpec({ ...table, ...sent }), read && { kind: 'table', ...read }, JSON.stringify(sent));
  }
  const odd = readTableSpec({ ...table, rows: [JSON.parse('{"__proto__": 5, "total": 1}')] });
  assert.deepEqual(Object.keys(odd?.rows?.[0] ?? {}), ['__proto__', 'total']);
});

test('columns of the stream refuse as a whole', () => {
  for (const [change, reads] of [
    [{}, true],
    [{ align: 'left' }, true],
    [{ align: 'diagonal' }, false],
    [{ semantic: 'excerpt' }, false],
    [{ type: 'boolean', semantic: 'excerpt' }, true],
    [{ note: 'new' }, false],
  ] as const) {
    assert.equal(
      streamedTableColumns([column, { ...column, key: 'b', ...change }]) !== undefined,
      reads,
      JSON.stringify(change),
    );
  }
  const read = streamedTableColumns([column]);
  assert.deepEqual(streamedTableColumns(read), read, 'what was read reads again');
});

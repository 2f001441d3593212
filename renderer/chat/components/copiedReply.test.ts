import assert from 'node:assert/strict';
import test from 'node:test';
import { copiedReply } from './copiedReply.ts';
import type { PlacedComponent } from './placed.ts';

const shown = (after: number | null, envelope: object) =>
  ({
    kind: 'shown',
    after,
    fact: { envelope: { title: null, spec: null, fallbackText: 'In words.', ...envelope } },
  }) as unknown as PlacedComponent;

test('a copied reply has the words of its tables, lists and other components where they stand', () => {
  const table = { kind: 'table', columns: [{ key: 'a', label: 'A|B', type: 'text' }], rows: [{ a: 'x' }, { a: null }] };
  const items = [
    { text: 'Tickets', note: 'two' },
    { text: 'Cat', note: null },
  ];
  const placed = [
    shown(1, { title: 'Costs', spec: table }),
    shown(2, { spec: { kind: 'checklist', groups: [{ label: 'Pack', items }] } }),
    shown(null, { spec: { kind: 'steps', items: [{ title: 'Pay', body: '**Now**', embed: null }] } }),
    shown(null, {}),
  ];
  const text = 'First:\n\n```\n\n  code\n\n```\n\nLast.\n';
  assert.equal(
    copiedReply(text, placed, 'en'),
    [
      'First:\n\nCosts\n\n| A\\|B |\n| --- |\n| x |\n| — |',
      '```\n\n  code\n\n```\n\nPack\n\n- Tickets (two)\n- Cat',
      'Last.\n\n1. Pay\n\n**Now**\n\nIn words.',
    ].join('\n\n'),
  );
});

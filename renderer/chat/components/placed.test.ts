import assert from 'node:assert/strict';
import test from 'node:test';
import { readLiveDraft } from '../../../core-adapter/ui-components/componentDrafts.ts';
import { type ComponentSources, placedComponents } from './placed.ts';

const event = (seq: number, componentId: string, ordinal: number, afterParagraph?: number, change: object = {}) => {
  const component = { version: 1, tier: 'spec', component: 'table', componentId, fallbackText: 'Text', ...change };
  const place = afterParagraph === undefined ? {} : { placement: { afterParagraph } };
  const payload = { stepId: 'turn.ui_component', componentId, ordinal, component: { ...component, ...place } };
  return { eventId: `e${seq}`, seq, type: 'run_progress_step', payload };
};
const rejected = (seq: number, componentId: string) => ({
  ...event(seq, componentId, 0),
  eventId: `r${seq}`,
  payload: {
    stepId: 'ui_component.rejected',
    componentId,
    ordinal: 0,
    reasonCode: 'too_large',
    fallbackText: 'Sum: 5',
  },
});
const draft = (componentId: string, afterParagraph: number) =>
  readLiveDraft({
    componentId,
    runId: 'r',
    messageId: 'm',
    ordinal: 1,
    attemptGeneration: 1,
    source: 'chat_answer',
    tier: 'spec',
    component: 'chart',
    title: null,
    afterParagraph,
    textOffset: 0,
    afterSeq: 0,
    deltaSeq: 0,
    columns: null,
    rows: [],
    items: [],
    groups: [],
  })!;

const shown = (sources: object) =>
  placedComponents({ events: [], facts: [], drafts: [], ...sources } as ComponentSources).map(
    ({ id, kind, after }) => `${id} ${kind} ${after}`,
  );

test('components stand in their places, and each once', () => {
  const table = event(3, 'a', 0, 2);
  assert.deepEqual(
    shown({
      events: [table, event(4, 'end', 1), event(5, 'b', 3, 1), event(6, 'bad', 2, 1, { fallbackText: '' })],
      facts: [structuredClone(table)],
      drafts: [draft('a', 2), draft('new', 1)],
    }),
    ['new growing 1', 'b shown 1', 'a shown 2', 'end shown null'],
  );
  assert.deepEqual(
    shown({ events: [event(3, 'a', 0), rejected(4, 'a')] }),
    ['a rejected null'],
    'the newest word holds',
  );
});

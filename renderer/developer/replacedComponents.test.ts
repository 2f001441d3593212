import assert from 'node:assert/strict';
import test from 'node:test';
import { replacedComponentsOf } from './replacedComponents.ts';

test('a component that Core did not take as it was written is told with the reason', () => {
  const place = { componentId: 'c', ordinal: 0, source: 'chat_answer' };
  const component = { version: 1, tier: 'spec', component: 'table', componentId: 'c', fallbackText: 'Words' };
  const from = { tier: 'sandbox', component: 'widget', reasonCode: 'too_large', schemaIssues: [1, 2] };
  const refused = { reasonCode: 'schema_invalid', fallbackText: 'Words', requestedComponent: 'chart' };
  const events = [
    { stepId: 'turn.ui_component', ...place, component },
    { stepId: 'turn.ui_component', ...place, component, downgradedFrom: from },
    { stepId: 'ui_component.rejected', ...place, ...refused, downgrade: { attempted: true, outcome: 'timeout' } },
  ].map(payload => ({ type: 'run_progress_step', payload })) as unknown as Parameters<typeof replacedComponentsOf>[0];
  assert.deepEqual(replacedComponentsOf(events), ['→ sandbox widget too_large (2)', '× chart schema_invalid timeout']);
});

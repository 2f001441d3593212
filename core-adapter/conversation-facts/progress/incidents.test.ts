import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { parseAssistantRunIncidentEvent, readAssistantRunIncident } from './incidents.ts';

const facts = {
  incidentId: 'incident_1',
  stepKey: 'build',
  state: 'open',
  latest: 'stalled',
  count: 3,
  counts: { stepFailed: 2, stalled: 1, reflected: 0 },
  sourceEventId: 'e7',
};
const incident = { stepId: 'run.incident', ...facts };

test('an incident is whole but for its texts', () => {
  const title = { zh: '构建', en: 'Build' };
  assert.deepEqual(readAssistantRunIncident({ ...incident, localizedTitle: title, localizedDetail: 'x', newer: 1 }), {
    ...facts,
    localizedTitle: title,
    localizedDetail: null,
  });
  const refused: object[] = [
    { stepId: 'run.accident' },
    { count: 0 },
    { counts: { stepFailed: 2, stalled: 1 } },
    { latest: 'bored' },
    { sourceEventId: ' e7' },
  ];
  for (const more of refused)
    assert.equal(readAssistantRunIncident({ ...incident, ...more }), null, JSON.stringify(more));
});

test('its event is kept as it came, also with a time without an offset', () => {
  const times: [createdAt: unknown, reads: boolean][] = [
    ['2026-01-01T00:00:00+08:00', true],
    ['2026-01-01T00:00:00.5', true],
    ['2026-01-01', true],
    ['2026-02-30', false],
    ['yesterday', false],
    ['', false],
    [1_767_225_600_000, false],
  ];
  for (const [createdAt, reads] of times) {
    const event = stepEvent(incident, { createdAt });
    assert.equal(parseAssistantRunIncidentEvent(event), reads ? event : null, String(createdAt));
  }
  assert.equal(parseAssistantRunIncidentEvent(stepEvent(incident, { ninth: 1 })), null);
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TABLE } from '../../core-contracts/run-step-facts/routeDecision.ts';
import {
  assistantRouteDeciderOf,
  assistantRunPublicRouteRuleText,
  dropInvalidRouteDecisionDecider,
  hasRouteDecisionDecider,
  isAssistantRunLibraryRouteRule,
  parseAssistantRouteDecider,
  readAssistantRouteRule,
  readAssistantRunPublicRouteRule,
  restoreRouteDecisionSource,
  withholdRouteDecisionDecider,
  withholdRouteDecisionRouteRule,
  withholdRouteDecisionSource,
} from './routeDecisionExtras.ts';

const state = { projectBound: true, projectFileCount: null, conversationArtifacts: 5, latestWebPage: false };
const shadow = {
  decider: 'jev',
  route: 'chat_answer',
  confidence: 1,
  latencyMs: 600_000,
  agree: null,
  errorCode: null,
};
const decider = (more: object = {}) => ({ mode: 'shadow', primary: 'llm', fallbackReason: null, shadow, ...more });
const decision = (extras: object) => ({ type: 'route_decision', seq: 3, payload: { route: 'chat_answer', ...extras } });

test('an observation of who decided reads whole or not at all', () => {
  const good = [
    decider({ state }),
    decider({ state: { ...state, attachments: 32 }, shadow: null }),
    decider({ mode: 'jev', primary: 'jev' }),
    decider({ mode: 'jev', fallbackReason: 'jev_timeout' }),
  ];
  for (const value of good) assert.equal(parseAssistantRouteDecider(value), value, JSON.stringify(value));
  const refused = [
    decider({ primary: 'jev' }),
    decider({ mode: 'jev' }),
    decider({ fallbackReason: 'jev_timeout' }),
    decider({ mode: 'jev', primary: 'jev', fallbackReason: 'x' }),
    decider({ state: { ...state, attachments: 33 } }),
    decider({ state: { ...state, conversationArtifacts: 6 } }),
    decider({ state: { ...state, newer: 1 } }),
    decider({ state: null }),
    decider({ shadow: { ...shadow, latencyMs: 600_001 } }),
    decider({ newer: 1 }),
    null,
  ];
  for (const value of refused) assert.equal(parseAssistantRouteDecider(value), null, JSON.stringify(value));
});

test('a decider is dropped alone or held, and the input stays as it was', () => {
  const bad = decision({ decider: { mode: 'x' } });
  assert.deepEqual(dropInvalidRouteDecisionDecider(bad), { event: decision({}), dropped: true });
  assert.equal(withholdRouteDecisionDecider(bad).event, bad);
  assert.ok(hasRouteDecisionDecider(bad));

  const good = decision({ decider: decider() });
  assert.equal(dropInvalidRouteDecisionDecider(good).event, good);
  assert.deepEqual(withholdRouteDecisionDecider(good), { event: decision({}), decider: decider() });
  assert.deepEqual(assistantRouteDeciderOf(good), decider());
  assert.deepEqual(assistantRouteDeciderOf(good.payload), decider());

  const other = { ...good, type: 'run_created' };
  assert.equal(withholdRouteDecisionDecider(other).event, other);
});

test('a public rule is a cell of the table', () => {
  const rule = { rule: 'followup_resume', outcome: 'resume', reason: null };
  assert.deepEqual(withholdRouteDecisionRouteRule(decision({ routeRule: rule })), {
    event: decision({}),
    routeRule: rule,
  });
  const refused = [
    { ...rule, reason: 'x' },
    { ...rule, from: 'chat_answer' },
    { ...rule, rule: 'constructor' },
    { ...rule, outcome: 'toString' },
    { rule: 'followup_resume', outcome: 'resume', other: null },
    [],
  ];
  for (const routeRule of refused) {
    assert.deepEqual(
      withholdRouteDecisionRouteRule(decision({ routeRule })),
      { event: decision({}), dropped: true },
      JSON.stringify(routeRule),
    );
  }
});

test('every rule has a starting line in both languages', () => {
  for (const [rule, outcomes] of Object.entries(ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TABLE)) {
    for (const [outcome, reasons] of Object.entries(outcomes)) {
      for (const reason of reasons) {
        const read = readAssistantRunPublicRouteRule({ rule, outcome, reason });
        assert.match(assistantRunPublicRouteRuleText(read, 'ZH-cn') ?? '', /[\u4e00-\u9fff]/);
        assert.match(assistantRunPublicRouteRuleText(read, '') ?? '', /^[A-Z][a-z]/);
        assert.equal(isAssistantRunLibraryRouteRule(read), String(reason).endsWith('_library'));
      }
    }
  }
  assert.equal(assistantRunPublicRouteRuleText(null, 'en'), null);
});

test("Core's own rule keeps the route it moved away from", () => {
  const from = 'chat_answer';
  const good = [
    { rule: 'bound_project_generation', outcome: 'override', from },
    { rule: 'bound_project_generation', outcome: 'kept', reason: 'project_read_only' },
    { rule: 'bound_folder_file_ops', outcome: 'folder_required', from },
    { rule: 'local_reference_routing', outcome: 'bind_required', from, reason: 'reselect' },
    { rule: 'followup_resume', outcome: 'resume', from, resumedRunId: 'run-1' },
  ];
  for (const rule of good) assert.deepEqual(readAssistantRouteRule({ ...rule, newer: 1 }), rule, JSON.stringify(rule));
  const refused = [
    { rule: 'bound_project_generation', outcome: 'override', reason: 'x' },
    { rule: 'local_reference_routing', outcome: 'project_override', from, reason: 'reselect' },
    { rule: 'local_reference_routing', outcome: 'constructor', from, reason: 'reselect' },
    { rule: 'followup_resume', outcome: 'resume', from },
    { rule: 'single_file_mode', outcome: 'kept', from, reason: 'menu' },
  ];
  for (const rule of refused) assert.equal(readAssistantRouteRule(rule), null, JSON.stringify(rule));
});

test('an unknown source fails the decision', () => {
  const event = decision({ routeSource: 'capability_hint' });
  const { event: rest, routeSource } = withholdRouteDecisionSource(event);
  assert.deepEqual(rest, decision({}));
  assert.deepEqual(restoreRouteDecisionSource(rest, routeSource), event);
  assert.equal(restoreRouteDecisionSource(rest, undefined), rest);
  for (const bad of [null, 'other']) {
    assert.throws(
      () => withholdRouteDecisionSource(decision({ routeSource: bad })),
      new SyntaxError('Assistant route source is invalid.'),
      JSON.stringify(bad),
    );
  }
});

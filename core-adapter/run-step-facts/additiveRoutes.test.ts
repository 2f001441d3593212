import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ADDITIVE_ROUTES, PINNED_WEB_SEARCH_START } from '../../core-contracts/assistant-run/additiveRoutes.ts';
import { AssistantRunDurableEventV1 } from '../../core-contracts/assistant-run/events.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  AssistantDocumentRouteDecisionContractError,
  additiveRouteCanonicalStandIn,
  assistantRunDocumentCanonicalStandIn,
  parseAssistantRunDesktopProviderStartedEvent,
  parseAssistantRunDesktopRouteDecisionEvent,
  parseAssistantRunDocumentProviderStartedEvent,
  parseAssistantRunDocumentRouteDecisionEvent,
  parseAssistantRunKernelRouteDecisionEvent,
  parseAssistantRunProjectEditProviderStartedEvent,
  parseAssistantRunProjectEditRouteDecisionEvent,
  restoreConversationDocumentRouteDecisions,
  withholdConversationDocumentRouteDecisions,
} from './additiveRoutes.ts';

const decision = (route: { route: string; operation: string }, more: object = {}) => ({
  decisionId: 'r:route',
  route: route.route,
  operation: route.operation,
  opensPreview: false,
  requiresSurface: false,
  artifactKind: null,
  model: 'router-1',
  ...more,
});
const decided = (route: { route: string; operation: string }, more?: object) =>
  stepEvent(decision(route, more), { type: 'route_decision' });
const started = (route: { providerStart: object }, more: object = {}) =>
  stepEvent({ ...route.providerStart, modelProfileId: 'profile', provider: 'maker', ...more });

const { document, desktop, projectEdit, kernel } = ADDITIVE_ROUTES;
const decider = { mode: 'shadow', primary: 'llm', fallbackReason: null, shadow: null };

test('decisions of the newer routes are accepted as they came', () => {
  const read = {
    document: parseAssistantRunDocumentRouteDecisionEvent,
    desktop: parseAssistantRunDesktopRouteDecisionEvent,
    projectEdit: parseAssistantRunProjectEditRouteDecisionEvent,
    kernel: parseAssistantRunKernelRouteDecisionEvent,
  };
  const cases: [keyof typeof read, object, boolean][] = [
    ['document', {}, true],
    ['document', { decider }, true],
    ['document', { decider: {} }, false],
    ['document', { newer: 1 }, false],
    ['document', { opensPreview: true }, false],
    ['document', { decisionId: 'other:route' }, false],
    ['desktop', {}, true],
    ['desktop', { operation: 'desktop.other' }, false],
    ['desktop', { requiresSurface: true }, false],
    ['projectEdit', { opensPreview: true, artifactKind: 'web_page', newer: 1 }, true],
    ['projectEdit', { artifactKind: undefined }, true],
    ['projectEdit', { artifactKind: 'web page' }, false],
    ['projectEdit', { decisionId: 'other:route' }, false],
    ['kernel', { newer: 1 }, true],
    ['kernel', { opensPreview: true }, false],
    ['kernel', { model: '' }, false],
  ];
  for (const [name, more, accepted] of cases) {
    const input = decided(ADDITIVE_ROUTES[name], more);
    assert.equal(read[name](input), accepted ? input : null, `${name} ${JSON.stringify(more)}`);
    assert.equal(read[name]({ ...input, ninth: 1 }), null, name);
    assert.equal(read[name]({ ...input, type: 'run_created' }), null, name);
  }
  assert.equal(parseAssistantRunDesktopRouteDecisionEvent(decided(document)), null);
});

test('provider starts of the newer routes are accepted as they came', () => {
  const legacy = { publicDetail: 'Vesk Core is generating a structured document outline.' };
  const cases: [(event: unknown) => object | null, object, boolean][] = [
    [parseAssistantRunDocumentProviderStartedEvent, started(document), true],
    [parseAssistantRunDocumentProviderStartedEvent, started(document, legacy), true],
    [parseAssistantRunDocumentProviderStartedEvent, started(document, { publicDetail: 'Core is generating.' }), false],
    [parseAssistantRunDocumentProviderStartedEvent, started(document, { order: 1 }), false],
    [parseAssistantRunDocumentProviderStartedEvent, started(document, { eleventh: 1 }), false],
    [parseAssistantRunDesktopProviderStartedEvent, started(desktop), true],
    [parseAssistantRunDesktopProviderStartedEvent, started(desktop, { provider: 'ma ker' }), false],
    [parseAssistantRunProjectEditProviderStartedEvent, started(projectEdit, { order: 7, provider: null }), true],
    [parseAssistantRunProjectEditProviderStartedEvent, started(projectEdit, { status: 'done' }), false],
  ];
  for (const [read, input, accepted] of cases) assert.equal(read(input), accepted ? input : null, JSON.stringify(read));
});

test('the pinned contract reads the fact that stands in for a newer one', () => {
  const newer = [
    decided(document, { decider }),
    decided(desktop),
    decided(projectEdit, { opensPreview: true, artifactKind: 'web_page', newer: 1 }),
    decided(kernel, { newer: 1 }),
    started(document),
    started(desktop),
    started(projectEdit, { modelProfileId: 'no code', provider: undefined }),
  ];
  const standIns = newer.map(input => {
    const standIn = additiveRouteCanonicalStandIn(input);
    assert.deepEqual(AssistantRunDurableEventV1(standIn), standIn);
    return standIn?.payload;
  });
  assert.deepEqual(
    standIns.map(payload => payload?.route ?? payload?.modelProfileId),
    ['web_search', 'web_search', 'web_search', 'chat_answer', 'profile', 'profile', 'project_edit'],
  );
  assert.equal(standIns.at(-1)?.provider, 'vesk_core');
  assert.equal(additiveRouteCanonicalStandIn(decided({ route: 'chat_answer', operation: 'chat.answer' })), null);
  assert.equal(assistantRunDocumentCanonicalStandIn(decided(desktop)), null);
});

test('a conversation with newer routes and facts loads, and gets them back', () => {
  const entry = (run: string, route: { route: string; operation: string }, more: object = {}) => ({
    runId: run,
    ...decision(route, { decisionId: `${run}:route`, ...more }),
  });
  const search = { route: 'web_search', operation: 'web.search' };
  const chat = { route: 'chat_answer', operation: 'chat.answer' };
  const rule = { rule: 'followup_resume', outcome: 'resume', reason: null };
  const body = {
    ok: true,
    routeDecisions: [
      entry('a', document, { routeRule: rule }),
      entry('b', desktop),
      entry('c', projectEdit, { opensPreview: true, artifactKind: 'web_page', newer: 1 }),
      entry('d', kernel, { artifactKind: undefined, decider, routeSource: 'capability_hint' }),
      entry('e', chat, { routeRule: rule }),
      entry('f', chat, { routeRule: 'unreadable' }),
      entry('g', chat),
    ],
  };
  const withheld = withholdConversationDocumentRouteDecisions(body);
  const known = [search, search, search, chat, chat, chat, chat];
  const parsed = known.map((route, at) => entry('abcdefg'[at]!, route));
  assert.deepEqual(withheld.body, { ok: true, routeDecisions: parsed });
  assert.deepEqual(restoreConversationDocumentRouteDecisions(parsed, withheld.documentDecisionsByRunId), [
    entry('a', document, { routeRule: rule }),
    entry('b', desktop),
    entry('c', projectEdit, { opensPreview: true, artifactKind: 'web_page' }),
    entry('d', kernel, { decider, routeSource: 'capability_hint' }),
    entry('e', chat, { routeRule: rule }),
    entry('f', chat),
    entry('g', chat),
  ]);

  const old = { ok: true, routeDecisions: [entry('g', chat)] };
  const untouched = withholdConversationDocumentRouteDecisions(old);
  assert.equal(untouched.body, old);
  assert.equal(untouched.documentDecisionsByRunId.size, 0);

  const broken = [
    [entry('a', document), entry('a', document)],
    [entry('a', document, { decisionId: 'b:route' })],
    [entry('a', document, { operation: 'document.other' })],
    [entry('a', document, { newer: 1 })],
    [{ ...entry('a', document), runId: undefined }],
  ];
  for (const routeDecisions of broken) {
    assert.throws(
      () => withholdConversationDocumentRouteDecisions({ routeDecisions }),
      AssistantDocumentRouteDecisionContractError,
      JSON.stringify(routeDecisions),
    );
  }
});

test('the words that Core fixes for a provider start', () => {
  const words = [document.providerStart, desktop.providerStart, PINNED_WEB_SEARCH_START].map(start => [
    start.stepId,
    start.publicTitle,
    start.publicDetail,
    start.safeCode,
  ]);
  assert.deepEqual(words, [
    [
      'provider.document_generation.started',
      'Document generation started',
      'VeskBrell is generating a structured document outline.',
      'document_generation_provider_started',
    ],
    [
      'provider.desktop_control.started',
      'Desktop control started',
      'VeskBrell is preparing confirmable steps on your paired desktop.',
      'desktop_control_provider_started',
    ],
    [
      'provider.web_search.started',
      'Web search started',
      'Vesk Core is retrieving public sources for a cited answer.',
      'web_search_provider_started',
    ],
  ]);
});

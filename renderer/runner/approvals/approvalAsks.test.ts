import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import { systemClock } from '../../../shared/clock.ts';
import type { ApprovalDecisionAsked } from '../../../window-contract/requests/runner/runner.ts';
import type { Ask } from '../../page/slots.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { textIn } from '../../words/useWords.ts';
import { createApprovalAsks } from './approvalAsks.ts';
import { createRunChats } from './runChats.ts';

const id = (digit: string) => `runner_approval_${digit.repeat(32)}`;
const rule = { effect: 'allow', match: { kind: 'command', pattern: 'npm *' } } as const;
const scopeOffer = { scopes: [{ area: 'folder', pattern: '**' }], operations: ['write'] } as const as never;
const question = (more: Partial<LocalApprovalRequest> = {}): LocalApprovalRequest => ({
  approvalId: id('1'),
  kind: 'command',
  rootId: 'r',
  runId: 'run1',
  subject: 'npm test',
  entryDigest: null,
  suggestedRule: null,
  effectiveNetwork: null,
  ...more,
});

function play(waiting: LocalApprovalRequest[]) {
  const page = { host: null as string | null, changed: () => {} };
  const decided: [string, ApprovalDecisionAsked][] = [];
  const fake = createFakeApi({
    'localRunner:listApprovals': () => waiting,
    'localRunner:listAgentRuns': () => ({ ok: true, value: [] }),
    'localRunner:provideSshSecret': () => ({ ok: false, code: 'ssh_secret_not_accepted' }),
    'localRunner:provideVpnSecret': () => ({ ok: false, code: 'vpn_secret_not_accepted' }),
    'localRunner:decideApproval': (approvalId, decision) => {
      decided.push([approvalId, decision]);
      return { ok: false, code: 'approval_review_stale' };
    },
  });
  const shown = new Map<string, Ask>();
  const chats = createRunChats(fake.api);
  chats.start();
  const approvals = createApprovalAsks({
    api: fake.api,
    chats,
    asks: { put: ask => shown.set(ask.id, ask), drop: one => shown.delete(one) },
    places: {
      folder: async rootId => (rootId === 'r' ? 'site' : null),
      tab: async runId => (runId === 'run1' && page.host !== null ? 'tab1' : null),
      host: () => page.host,
      onHosts: changed => {
        page.changed = changed;
        return () => {};
      },
    },
    say: text => textIn(text, 'en'),
    Fields: () => null,
    clock: systemClock,
  });
  approvals.start();
  const settle = async () => {
    for (let turns = 0; turns < 5; turns++) await turn();
  };
  return { ...fake, approvals, shown, decided, waiting, settle, page };
}
type Played = ReturnType<typeof play>;
const verbs = ({ shown }: Played, of = id('1')) => shown.get(of)?.choices.map(({ verb }) => textIn(verb, 'en'));
const choose = ({ shown }: Played, verb: string) =>
  shown
    .get(id('1'))!
    .choices.find(choice => textIn(choice.verb, 'en') === verb)!
    .run();

test('a question stands in the chat whose run asks, and goes when it is settled elsewhere', async () => {
  const played = play([question()]);
  await played.approvals.load();
  await played.settle();
  const { chat, subject } = played.shown.get(id('1'))!;
  assert.deepEqual([chat, subject], [null, 'npm test']);
  played.emit('runtime:run', { sessionId: 'chat1', runId: 'run1' } as never);
  await played.settle();
  assert.equal(played.shown.get(id('1'))?.chat, 'chat1');
  played.waiting.splice(0, 1, question({ approvalId: id('2') }));
  played.emit('localRunner:approvalRequest' as never, null as never);
  await played.settle();
  assert.deepEqual([...played.shown.keys()], [id('2')]);
});

test('a question names the act and its place, as far as they are known', async () => {
  const cases: [Partial<LocalApprovalRequest>, host: string | null, asked: string, what?: string][] = [
    [{}, null, 'Run this command in site?'],
    [{ rootId: 'gone' }, null, 'Run this command?'],
    [{ kind: 'browser_action', category: 'payment' }, 'a.example', 'Pay on a.example?', 'Payment'],
    [{ kind: 'browser_action' }, 'a.example', 'Do this on a.example?'],
    [{ kind: 'browser_action' }, `bank.example.${'sign-in.'.repeat(9)}b.co.uk`, 'Do this on ….b.co.uk?'],
    [{ kind: 'browser_action' }, `${'bank-'.repeat(12)}b.co.uk`, `Do this on ${'bank-'.repeat(12)}b.co.uk?`],
    [{ kind: 'browser_action', category: 'payment' }, null, 'Do this in the browser?', 'Payment'],
    [
      { kind: 'browser_action', category: 'payment', runId: 'other' },
      'a.example',
      'Do this in the browser?',
      'Payment',
    ],
    [{ kind: 'write' }, 'a.example', 'Write this file?'],
  ];
  for (const [more, host, asked, what] of cases) {
    const played = play([question(more)]);
    played.page.host = host;
    await played.approvals.load();
    await played.settle();
    const shown = played.shown.get(id('1'))!;
    assert.deepEqual([textIn(shown.question, 'en'), shown.what && textIn(shown.what, 'en')], [asked, what]);
  }
  const played = play([question({ kind: 'browser_action', category: 'upload' })]);
  await played.approvals.load();
  await played.settle();
  played.page.host = 'b.example';
  played.page.changed();
  await played.settle();
  assert.equal(textIn(played.shown.get(id('1'))!.question, 'zh'), '把文件交给 b.example？');
});

test('only what the Runner offers can be allowed for longer', async () => {
  const cases: [Partial<LocalApprovalRequest>, string[]][] = [
    [{}, ['Allow once']],
    [{ suggestedRule: rule }, ['Allow once', 'Always allow']],
    [{ kind: 'escalation', suggestedRule: rule }, ['Allow once']],
    [{ scopeOffer }, ['Allow once', 'For this task']],
    // Its yes counts once, whatever the Runner offers beside it.
    [{ kind: 'escalation', scopeOffer }, ['Allow once']],
    [{ kind: 'sandbox_denied', scopeOffer }, ['Allow once']],
    [{ kind: 'user_terminal', scopeOffer }, ['Allow once']],
    [{ kind: 'write_outside_root', suggestedRule: rule }, ['Allow once']],
    [
      { kind: 'browser_action', siteGrantOffer: { site: 'a.example', category: 'form' } },
      ['Allow once', 'On this site too'],
    ],
    [{ kind: 'ssh_credential' }, ['Continue']],
  ];
  for (const [more, expected] of cases) {
    const played = play([question(more)]);
    await played.approvals.load();
    await played.settle();
    const [yes, ...wider] = expected;
    assert.deepEqual(verbs(played), [yes, 'Don’t allow', ...wider], JSON.stringify(more));
    // Whoever allows more than this once reads how much that is.
    const rules = played.shown.get(id('1'))!.choices.map(({ rule }) => rule && textIn(rule, 'en'));
    assert.ok(
      rules.every((rule, at) => (at < 2 ? rule === undefined : rule)),
      JSON.stringify(rules),
    );
  }
});

test('who typed a password that was refused is told what can be done, not to try what cannot work', async () => {
  const vpn = { provider: 'openvpn', profile: 'work', takeover: 'password', authUrl: null, prompt: null, echo: false };
  for (const asked of [{ kind: 'ssh_credential' }, { kind: 'vpn_takeover', vpn }] as const) {
    const played = play([question(asked)]);
    await played.approvals.load();
    await played.settle();
    assert.match((await choose(played, 'Continue'))?.error ?? '', /can’t be sent again/, asked.kind);
  }
});

test('a danger is acknowledged first, and what changed since it was shown is read again', async () => {
  const played = play([question({ kind: 'escalation' })]);
  await played.approvals.load();
  await played.settle();
  assert.equal((await choose(played, 'Allow once'))?.code, 'acknowledgement_missing');
  assert.deepEqual(played.decided, []);
  played.approvals.change(id('1'), { isAcknowledged: true, reviewDigest: 'seen' });
  const refused = await choose(played, 'Allow once');
  assert.match(refused?.error ?? '', /has just changed/);
  assert.deepEqual(played.decided, [[id('1'), { approve: true, acknowledged: true, reviewDigest: 'seen' }]]);
  const { reviewDigest, round } = played.approvals.get().byId.get(id('1'))!;
  assert.deepEqual([reviewDigest, round], [null, 1]);
});

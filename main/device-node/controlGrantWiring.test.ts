import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ControlGrantChange } from '../../window-contract/requests/desktopControl.ts';
import { desktopControlGrantIpc, installDesktopControlGrant } from './controlGrantWiring.ts';
import { SKIPPED } from './polling/devicePollOutcome.ts';

test('the window reaches the grant only by what it may choose', async () => {
  const unknown = { feature: 'unknown', grant: null, promptDue: false } as const;
  const nobody = desktopControlGrantIpc(() => null);
  assert.deepEqual([await nobody.status(true), nobody.dismiss()], [unknown, unknown]);
  const unavailable = { ok: false, code: 'desktop_control_grant_unavailable', ...unknown };
  assert.deepEqual(await nobody.update({ state: 'granted' }), unavailable);

  const calls: unknown[] = [];
  const held = { feature: 'unknown' as 'unknown' | 'on', grant: null, promptDue: true };
  const listeners: Record<string, (told: never) => void> = {};
  const subscribe = (name: string) => (listener: (told: never) => void) => {
    listeners[name] = listener;
    return () => void delete listeners[name];
  };
  const tokens = { user: 'u', device: '' };
  const { client, stop } = installDesktopControlGrant({
    getUserToken: () => tokens.user,
    getDeviceToken: () => tokens.device,
    signedCoreRequest: async (...request) => calls.push(request),
    createClient: ({ request, signedIn, onChange }) => ({
      current: () => held,
      async read() {
        await request('GET', '/grant');
        calls.push(signedIn());
        onChange(held);
        return held;
      },
      async update(change: ControlGrantChange) {
        calls.push(change);
        return { ok: true, ...held };
      },
      dismissPrompt: () => held,
    }),
    createRefresh: () => ({
      authReady: reason => calls.push(reason),
      pollOutcome: kind => calls.push(kind),
      nodeStatus: lifecycle => calls.push(lifecycle),
      sessionEnded: () => calls.push('ended'),
      stop: () => calls.push('stopped'),
    }),
    tellWindow: status => calls.push(status.promptDue),
    onAuthReady: subscribe('ready'),
    onPolled: subscribe('poll'),
    onSessionEnded: subscribe('end'),
    onLocalRunnerStatus: subscribe('runner'),
  });
  const grant = desktopControlGrantIpc(() => client);
  await grant.status();
  tokens.device = 'd';
  await grant.status(true);
  held.feature = 'on';
  await grant.status(1);
  assert.deepEqual(calls.splice(0), [
    ['GET', '/grant', undefined],
    false,
    true,
    ['GET', '/grant', undefined],
    true,
    true,
  ]);
  await grant.update({ state: 'never', sensitiveStepsAsk: 'true', more: 1 });
  await grant.update({ state: 'revoked', sensitiveStepsAsk: false });
  await grant.update('granted');
  assert.deepEqual(calls.splice(0), [{}, { state: 'revoked', sensitiveStepsAsk: false }, {}]);
  for (const [name, told] of [
    ['ready', 'sign_in'],
    ['poll', SKIPPED],
    ['end', 'logout'],
    ['runner', 'running'],
  ] as const) {
    listeners[name]?.(told as never);
  }
  stop();
  stop();
  assert.deepEqual(calls, ['sign_in', 'skipped', 'ended', 'running', 'stopped']);
  assert.deepEqual(listeners, {});
});

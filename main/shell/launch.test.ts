import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog, silentLog } from '../../shared/log.ts';
import { createDeepLinks, deepLinkAmong } from './deepLinks.ts';
import { createLaunchHandler, instanceUserDataFolder } from './instance.ts';

const CALLBACK = 'veskbrell://auth/callback?code=secret&state=s';

test('early links wait for the window and arrive in order; a refused one stops no other', () => {
  const log = recordingLog();
  const links = createDeepLinks(log);
  const seen: string[] = [];
  for (const link of [` ${CALLBACK} `, '  ', null, 'veskbrell://other', 'veskbrell://broken'])
    links.handleDeepLink(link);
  const hub = {
    handleDeepLink(link: string) {
      seen.push(link);
      if (link.endsWith('broken')) throw new Error(link);
      return link.startsWith('veskbrell://auth/callback')
        ? { success: true }
        : { success: false, error: 'Unsupported VeskBrell link' };
    },
  };
  links.deliverTo(hub);
  links.handleDeepLink(`${CALLBACK}2`);
  assert.deepEqual(seen, [CALLBACK, 'veskbrell://other', 'veskbrell://broken', `${CALLBACK}2`]);
  assert.deepEqual(log.lines, [
    'warn: Deep link ignored: Unsupported VeskBrell link',
    'warn: Deep link ignored: unknown error',
  ]);
});

test('a second launch focuses the window and hands over its link, or starts anew after a quit', () => {
  let isQuitting = false;
  const seen: unknown[] = [];
  const launched = createLaunchHandler({
    isQuitting: () => isQuitting,
    relaunch: args => void seen.push(args),
    focusWindow: () => void seen.push('focus'),
    handleDeepLink: link => void seen.push(link),
    ownArguments: ['.', 'veskbrell://auth/callback?code=old'],
  });
  launched(deepLinkAmong(['app', '--flag', 'VeskBrell://auth/callback']));
  launched(deepLinkAmong(['app', 'https://veskbrell:1']));
  isQuitting = true;
  launched(CALLBACK);
  launched(null);
  assert.deepEqual(seen, ['focus', 'VeskBrell://auth/callback', 'focus', null, ['.', CALLBACK], ['.']]);
});

test('an instance of its own has a folder of its own', () => {
  const cases: [NodeJS.ProcessEnv, string][] = [
    [{}, '/data/app'],
    [{ VESKBRELL_INSTANCE_NAME: 'beta_2' }, '/data/app-beta_2'],
    [{ VESKBRELL_INSTANCE_NAME: '../x' }, '/data/app'],
    [{ VESKBRELL_USER_DATA_DIR: '/tmp/x', VESKBRELL_INSTANCE_NAME: 'beta' }, '/tmp/x'],
    [{ VESKBRELL_USER_DATA_DIR: 'relative' }, '/data/app'],
  ];
  for (const [env, folder] of cases)
    assert.equal(instanceUserDataFolder(env, '/data/app', silentLog), folder, JSON.stringify(env));
});

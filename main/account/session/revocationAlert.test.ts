import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { settle } from '../../../shared/testClock.ts';
import { createRevocationAlert, revocationAlertText } from './revocationAlert.ts';

test('the notification says where the account was signed in', () => {
  const said = (...of: Parameters<typeof revocationAlertText>) => Object.values(revocationAlertText(...of)).join(': ');
  assert.equal(
    said('signed_out_elsewhere', 'en', 'Mac mini'),
    'VeskBrell signed in on another device: This computer was signed out (Mac mini) and stopped taking tasks. Sign in again — your unsent messages come back.',
  );
  assert.equal(
    said('signed_out_elsewhere', 'zh', 'Mac mini'),
    'VeskBrell 已在其他设备登录: 这台电脑的登录已结束（Mac mini），已停止接收任务。重新登录后，未发出的消息会恢复。',
  );
  assert.match(said('signed_out_elsewhere', 'fr'), /was signed out and stopped/);
  assert.match(said('invalid', 'en', 'Mac mini'), /^VeskBrell sign-in expired: This computer stopped taking tasks\./);
  assert.match(said('expired', 'zh'), /^VeskBrell 登录已失效: 这台电脑已停止接收任务。/);
});

test('what the system cannot show is left out, and the badge goes once', async () => {
  const log = recordingLog();
  const badges: string[] = [];
  const system = { supported: false, fails: false, shows: true };
  const failing = () => {
    if (system.fails) throw new Error('broken');
  };
  const shown: object[] = [];
  const alert = createRevocationAlert({
    setBadge(text) {
      failing();
      badges.push(text);
    },
    notificationsSupported: () => system.supported,
    async showNotification(words) {
      failing();
      shown.push(words);
      return system.shows;
    },
    language: () => 'en',
    log,
  });
  alert.clear();
  alert.alert('expired');
  assert.deepEqual([badges, shown, alert.badged()], [['!'], [], true]);
  alert.clear();
  alert.clear();
  assert.deepEqual([badges, alert.badged()], [['!', ''], false]);

  system.supported = system.fails = true;
  alert.alert('invalid');
  alert.clear();
  system.fails = false;
  alert.alert('invalid');
  system.shows = false;
  await settle();
  alert.alert('expired');
  await settle();
  assert.equal(shown.length, 2);
  assert.deepEqual(log.lines, [
    'warn: Dock badge could not be set: broken',
    'warn: Sign-in ended notification failed: broken',
    'info: Sign-in ended (invalid): system notification shown.',
    'info: Sign-in ended (expired): system notification not shown.',
  ]);
});

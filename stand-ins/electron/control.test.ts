import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { control } from './control.ts';
import {
  Menu,
  Notification,
  nativeTheme,
  net,
  powerMonitor,
  screen,
  systemPreferences,
  Tray,
} from './surfaces/index.ts';
import { loginItem } from './surfaces/system.ts';

afterEach(() => control.reset());

const turn = () => new Promise(resolve => setImmediate(resolve));

test('a notification is shown, clicked once and closed, or never shown', async () => {
  const events: string[] = [];
  const notify = (title: string) => {
    const notification = new Notification({ title, body: 'Body' });
    notification.on('show', () => events.push(`show ${title}`));
    notification.on('click', () => events.push(`click ${title}`));
    notification.on('close', () => events.push(`close ${title}`));
    notification.show();
  };
  notify('A');
  notify('B');
  await turn();
  assert.deepEqual(
    control.notifications().map(({ title }) => title),
    ['A', 'B'],
  );
  assert.deepEqual([control.clickNotification('A'), control.clickNotification('A')], [true, false]);
  control.closeNotification('B');
  control.set({ notificationsShown: false });
  notify('C');
  await turn();
  assert.deepEqual(events, ['show A', 'show B', 'click A', 'close B']);
  assert.equal(control.calls('notification.show').length, 3);
});

test('the tray shows its current menu until it is destroyed', () => {
  const clicks: string[] = [];
  const tray = new Tray('icon.png');
  tray.setToolTip('Recording');
  const entry = (label: string) => ({ label, click: () => clicks.push(label) });
  tray.setContextMenu(Menu.buildFromTemplate([entry('Old')]));
  tray.setContextMenu(Menu.buildFromTemplate([entry('Stop')]));
  assert.deepEqual([control.clickTray('Old'), control.clickTray('Stop')], [false, true]);
  assert.deepEqual(clicks, ['Stop']);
  tray.destroy();
  assert.deepEqual(control.trays(), []);
  assert.throws(() => tray.setToolTip('late'));
});

test('the computer changes as the test says', async () => {
  const events: string[] = [];
  nativeTheme.on('updated', () => events.push(nativeTheme.shouldUseDarkColors ? 'dark' : 'light'));
  powerMonitor.on('resume', () => events.push('resume'));
  control.set({ systemDark: true });
  nativeTheme.themeSource = 'light';
  control.set({ systemDark: false });
  control.resume();
  assert.deepEqual(events, ['dark', 'light', 'resume']);
  nativeTheme.themeSource = 'system';

  control.set({ online: false, loginItemRefused: true, grantsMediaAccess: false });
  control.set({ mediaAccess: { microphone: 'not-determined', camera: 'granted', screen: 'denied' } });
  loginItem.setLoginItemSettings({ openAtLogin: true });
  assert.equal(loginItem.getLoginItemSettings().openAtLogin, false);
  assert.equal(net.isOnline(), false);
  assert.equal(await systemPreferences.askForMediaAccess('microphone'), false);
  assert.equal(systemPreferences.getMediaAccessStatus('microphone'), 'denied');
});

test('points and areas find their display', () => {
  const right = { id: 2, bounds: { x: 1440, y: 0, width: 1000, height: 800 }, scaleFactor: 2 };
  control.set({ displays: [{ id: 1, bounds: { x: 0, y: 0, width: 1440, height: 900 } }, right] });
  const nearest = (x: number, y: number) => screen.getDisplayNearestPoint({ x, y }).id;
  const matching = (x: number, width: number) => screen.getDisplayMatching({ x, y: 10, width, height: 10 }).id;
  assert.deepEqual([nearest(1439, 5), nearest(1440, 5), nearest(-50, -50), nearest(5000, 0)], [1, 2, 1, 2]);
  assert.deepEqual([matching(1400, 60), matching(1400, 200), matching(9000, 10)], [1, 2, 2]);
});

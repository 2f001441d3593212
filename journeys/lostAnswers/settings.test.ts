import { test } from 'node:test';
import { type Change, changeAllInSilence } from '../testing/lostChange.ts';
import { aChoice, aSwitch, listed, settings } from '../testing/shown.ts';

const theirSettings: readonly Change[] = [
  aSwitch(settings('Overview'), 'Continue its chats and use its browser', /\/settings$/),
  aSwitch(settings('Permissions'), 'Write into your other chats', /app-capabilities/),
  aSwitch(settings('Permissions'), 'VeskBrell may use this computer', /control-grant/),
  aChoice(settings('Permissions'), 'In new chats', /permission-auto\/settings/),
  aChoice(settings('Permissions'), 'Judged by', /permission-auto\/settings/),
  aChoice(settings('Usage'), 'Time zone', /\/timezone$/),
  {
    name: 'another device signed out',
    async open(at) {
      const { accounts, people } = at.desk.core;
      accounts.startSession(accounts.get(people.user.userId)!, { headers: {} } as never);
      await settings('Account')(at);
    },
    async act({ page, electron }) {
      await electron.answerMessageBox('Sign out');
      await page.click('section [aria-label^="Sign out "]');
    },
    shown: listed('Signed in on'),
    by: /\/sessions\/[^/]+$/,
  },
];

test('a changed setting is told as done, also when its answer is lost', t => changeAllInSilence(t, theirSettings));

import assert from 'node:assert/strict';
import test from 'node:test';
import { settle } from '../../shared/testClock.ts';
import { createFakeApi, type FakeAnswers } from '../testing/fakeApi.ts';
import { createFakeKeptValues } from '../testing/fakeShelf.ts';
import { madeUpSettings, madeUpState } from '../testing/madeUp.ts';
import { createSettings } from './settings.ts';

function started(answers: FakeAnswers = {}, kept = createFakeKeptValues()) {
  const fake = createFakeApi({
    'app:getState': () => madeUpState(false, { ...madeUpSettings, theme: 'dark' }),
    'appearance:setThemePreference': () => true,
    ...answers,
  });
  const settings = createSettings({ api: fake.api, kept, systemLanguage: 'zh-Hans-CN' });
  const stop = settings.start();
  return { fake, settings, stop, kept };
}

test('the first picture has the language of the system, the next start that of the last one', async () => {
  const { settings, kept } = started();
  assert.deepEqual([settings.get().language, settings.get().theme], ['zh', 'system']);
  await settle();
  assert.deepEqual([settings.get().language, settings.get().theme], ['en', 'dark']);
  const next = started({}, kept).settings;
  assert.deepEqual([next.get().language, next.get().theme], ['en', 'dark']);
});

test('a change shows at once, and is taken back when it was not saved', async () => {
  const { fake, settings } = started({ 'app:saveSettings': () => Promise.reject(new Error('disk full')) });
  await settle();
  const saving = settings.save({ theme: 'light' });
  assert.equal(settings.get().theme, 'light');
  assert.equal(await saving, false);
  assert.equal(settings.get().theme, 'dark');

  fake.answers['app:saveSettings'] = () => ({ ...madeUpSettings, theme: 'light', autoLaunch: false });
  assert.equal(await settings.save({ theme: 'light', autoLaunch: true }), true);
  assert.equal(settings.get().autoLaunch, false, 'the system refused the login item');
  assert.deepEqual(fake.asked.at(-1), ['appearance:setThemePreference', 'light']);
});

test('a change made elsewhere is newer than the answer to the start', async () => {
  const { fake, settings } = started();
  fake.emit('settings:changed', { ...madeUpSettings, theme: 'light' });
  await settle();
  assert.equal(settings.get().theme, 'light');
});

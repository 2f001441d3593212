/** Puts the made-up main process of a scene where the page looks for the real one: `?scene=frame&language=zh&theme=dark`. */
import type { AuthUpdate } from '../../window-contract/requests/account.ts';
import type { Language, Theme } from '../state/settings.ts';
import { createFakeApi, type FakeApi } from './fakeApi.ts';
import { madeUpSettings, madeUpState } from './madeUp.ts';
import { everydayAnswers, scenes } from './scenes.ts';

declare global {
  /** The page's main process: `fake.emit('app:menuCommand', {command: 'toggleSidebar'})`. */
  var fake: FakeApi;
}

const asked = new URLSearchParams(location.search);
const language = (asked.get('language') ?? 'en') as Language;
const theme = (asked.get('theme') ?? 'system') as Theme;
const scene = scenes[asked.get('scene') ?? 'frame'] ?? {};

/** Who signed in or out in the page before this one: the main process outlives a page that begins anew. */
const told = sessionStorage.getItem('auth:updated');
const now: AuthUpdate | null = told === null ? null : JSON.parse(told);
if (!now) {
  localStorage.clear();
  for (const [name, value] of Object.entries(scene.kept ?? {})) {
    localStorage.setItem(`veskbrell.${name}`, JSON.stringify(value));
  }
}

const platform = (asked.get('platform') as NodeJS.Platform | null) ?? scene.platform ?? 'linux';
globalThis.fake = createFakeApi({ ...everydayAnswers(language), ...scene.answers?.(language) }, { platform });
const settings = { ...madeUpSettings, language, theme };
const state = madeUpState(now ? Boolean(now.user) : scene.isSignedIn !== false, settings);
const nobody = { user: null, token: '', productContext: null, productContextFacts: null };
if (now) fake.answers['auth:getUser'] = () => ({ ...nobody, ...now }) as never;
const { emit } = fake;
fake.emit = (channel, payload) => {
  if (channel === 'auth:updated') sessionStorage.setItem(channel, JSON.stringify(payload));
  emit(channel, payload);
};
fake.answers['app:getState'] ??= () => state;
fake.answers['app:saveSettings'] ??= changes => {
  fake.emit('settings:changed', Object.assign(settings, changes));
  return settings;
};
Object.assign(globalThis, { veskbrell: fake.api });

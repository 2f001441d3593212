/** Puts the made-up main process of a scene where the page looks for the real one: `?scene=frame&language=zh&theme=dark`. */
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

localStorage.clear();
for (const [name, value] of Object.entries(scene.kept ?? {})) {
  localStorage.setItem(`veskbrell.${name}`, JSON.stringify(value));
}

const { platform = 'linux' } = scene;
globalThis.fake = createFakeApi({ ...everydayAnswers(language), ...scene.answers?.(language) }, { platform });
const settings = { ...madeUpSettings, language, theme };
const state = madeUpState(scene.isSignedIn !== false, settings);
fake.answers['app:getState'] ??= () => state;
fake.answers['app:saveSettings'] ??= changes => {
  fake.emit('settings:changed', Object.assign(settings, changes));
  return settings;
};
Object.assign(globalThis, { veskbrell: fake.api });

import { withFields } from '../../shared/json.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { DEFAULT_SETTINGS, type RendererSettings, rendererSettings } from '../../window-contract/requests/settings.ts';
import { ask, isRefusal } from './bridge.ts';
import { createStore } from './createStore.ts';
import type { KeptValues } from './kept.ts';

export type Theme = RendererSettings['theme'];
export type Language = RendererSettings['language'];

export interface SettingsOptions {
  api: Pick<WindowApi, 'on' | 'app' | 'appearance'>;
  kept: Pick<KeptValues, 'read' | 'write'>;
  /** What the system speaks; counts until the main process has said more. */
  systemLanguage: string;
}

export function createSettings({ api, kept, systemLanguage }: SettingsOptions) {
  // The first picture is painted before the main process has answered, and should not change with the answer.
  const store = createStore<RendererSettings>({
    ...DEFAULT_SETTINGS,
    language: systemLanguage.toLowerCase().startsWith('zh') ? 'zh' : 'en',
    ...kept.read('settings', rendererSettings),
  });
  /** Counts what was heard and wished, so that an older answer cannot undo it. */
  let steps = 0;

  function take(sent: unknown) {
    const told = rendererSettings(sent);
    steps++;
    store.set(held => withFields(held, told));
    const { theme, language } = store.get();
    kept.write('settings', { theme, language });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,

    start(): () => void {
      const stop = api.on('settings:changed', take);
      const asked = steps;
      ask(api.app.getState()).then(state => {
        if (isRefusal(state)) return;
        if (steps === asked) take(state.settings);
        // Native menus, boxes and scroll bars follow; at a first start nobody has told them yet.
        void ask(api.appearance.setThemePreference(store.get().theme));
      });
      return stop;
    },

    /** Shows the change at once, and takes it back when it could not be saved. False then. */
    async save(changes: Partial<RendererSettings>): Promise<boolean> {
      const before = store.get();
      take(changes);
      const asked = steps;
      const saved = await ask(api.app.saveSettings(changes));
      if (steps === asked) take(isRefusal(saved) ? before : saved);
      if (isRefusal(saved)) return false;
      if (changes.theme) void ask(api.appearance.setThemePreference(changes.theme));
      return true;
    },
  };
}

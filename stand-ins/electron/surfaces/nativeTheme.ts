import { EventEmitter } from 'node:events';
import { record } from './calls.ts';
import { onSettingsChange, settings } from './settings.ts';

type ThemeSource = Electron.NativeTheme['themeSource'];

class NativeTheme extends EventEmitter {
  #source: ThemeSource = 'system';

  get themeSource(): ThemeSource {
    return this.#source;
  }

  set themeSource(source: ThemeSource) {
    if (!['system', 'light', 'dark'].includes(source)) throw new TypeError(`Unknown theme source: ${source}`);
    record('nativeTheme.themeSource', source);
    if (source === this.#source) return;
    this.#source = source;
    this.emit('updated');
  }

  get shouldUseDarkColors(): boolean {
    return this.#source === 'system' ? settings.systemDark : this.#source === 'dark';
  }
}

/** The pages follow `updated`: whoever draws them emulates the colour scheme. */
export const nativeTheme = new NativeTheme();

onSettingsChange(before => {
  if (before.systemDark !== settings.systemDark && nativeTheme.themeSource === 'system') nativeTheme.emit('updated');
});

import { useRef, useState } from 'react';
import type { RendererSettings } from '../../window-contract/requests/settings.ts';
import { useStore } from '../state/createStore.ts';
import { settings } from '../state/stores.ts';

export type Setting = keyof RendererSettings;

/** `notAllowed`: it was saved, but the system decides and keeps what it had. */
export type SettingRefusal = 'notSaved' | 'notAllowed';

/** One setting, saved as soon as it is changed. */
export function useSetting<S extends Setting>(name: S) {
  const value = useStore(settings, held => held[name]);
  const [refusal, setRefusal] = useState<SettingRefusal | null>(null);
  const turn = useRef(0);
  async function save(wish: RendererSettings[S]) {
    const mine = ++turn.current;
    setRefusal(null);
    const isSaved = await settings.save({ [name]: wish });
    if (mine !== turn.current) return;
    if (!isSaved) setRefusal('notSaved');
    else if (settings.get()[name] !== wish) setRefusal('notAllowed');
  }
  return { value, refusal, save: (wish: RendererSettings[S]) => void save(wish) };
}

import { useEffect, useState } from 'react';
import { every, systemClock } from '../../shared/clock.ts';
import type { StorageTrouble } from '../../window-contract/requests/window.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';

/** A disk also fills up while somebody does nothing but write. */
const LOOK_EVERY_MS = 30_000;

/** What this computer has lost of the person's settings, or cannot keep. */
export function useStorageTrouble(): StorageTrouble | null {
  const [trouble, setTrouble] = useState<StorageTrouble | null>(null);
  useEffect(() => {
    async function look() {
      const state = await ask(api.app.getState());
      if (!isRefusal(state)) setTrouble(state.storageTrouble ?? null);
    }
    void look();
    // Whenever there was something to keep.
    const stops = [
      api.on('auth:updated', look),
      api.on('settings:changed', look),
      every(systemClock, LOOK_EVERY_MS, () => void (document.visibilityState === 'visible' && look())),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return trouble;
}

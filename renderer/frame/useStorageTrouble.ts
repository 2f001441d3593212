import { useEffect, useState } from 'react';
import type { StorageTrouble } from '../../window-contract/requests/window.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';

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
    const stops = [api.on('auth:updated', look), api.on('settings:changed', look)];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return trouble;
}

import { useEffect, useState } from 'react';
import type { StorageTrouble } from '../../window-contract/requests/window.ts';
import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { storageWords } from './storageWords.ts';
import './StorageNotice.css';

/** Says once what this computer has lost of the person's settings, or cannot keep. */
export function StorageNotice() {
  const t = useWords(storageWords);
  const common = useWords(commonWords);
  const trouble = useStorageTrouble();
  const [dismissed, setDismissed] = useState<StorageTrouble | null>(null);
  if (trouble === null || trouble === dismissed) return null;
  const dismiss = () => setDismissed(trouble);
  return (
    <div className="StorageNotice">
      <Notice
        kind="warning"
        action={<IconButton size="small" icon={CloseIcon} label={common.dismiss} onClick={dismiss} />}
      >
        {t[trouble]}
      </Notice>
    </div>
  );
}

function useStorageTrouble(): StorageTrouble | null {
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

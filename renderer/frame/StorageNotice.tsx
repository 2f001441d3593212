import { useState } from 'react';
import type { StorageTrouble } from '../../window-contract/requests/window.ts';
import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { storageWords } from './storageWords.ts';
import './StorageNotice.css';

/** Says once what this computer has lost of the person's settings, or cannot keep. */
export function StorageNotice({ trouble }: { trouble: StorageTrouble }) {
  const t = useWords(storageWords);
  const common = useWords(commonWords);
  const [dismissed, setDismissed] = useState<StorageTrouble | null>(null);
  if (trouble === dismissed) return null;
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

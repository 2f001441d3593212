import type { ReactNode } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { MoreIcon } from '../design/icons.tsx';
import { Menu } from '../design/Menu.tsx';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

const SAID = 80;

/** What else can be done with one row of a list, which the button names. */
export function MoreMenu({ of, children }: { of: string; children: ReactNode }) {
  const t = useWords(frameWords);
  return (
    <Menu align="end" trigger={<IconButton icon={MoreIcon} label={t.more(of.slice(0, SAID))} />}>
      {children}
    </Menu>
  );
}

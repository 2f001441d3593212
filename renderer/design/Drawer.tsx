import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import { coverRef } from './covers.ts';
import './Dialog.css';
import './Drawer.css';

export interface DrawerProps {
  open: boolean;
  onClose(): void;
  label: string;
  width: number;
  children: ReactNode;
}

/** What a wide window shows beside the page, over it in a narrow one. */
export const Drawer = ({ open, onClose, label, width, children }: DrawerProps) => (
  <Base.Root open={open} onOpenChange={next => !next && onClose()}>
    <Base.Portal>
      <Base.Backdrop ref={coverRef} className="Dialog-scrim" />
      <Base.Popup className="Drawer" style={{ width }} aria-label={label}>
        {children}
      </Base.Popup>
    </Base.Portal>
  </Base.Root>
);

import { Popover } from '@base-ui/react/popover';
import type { ReactNode } from 'react';
import { coverRef } from './covers.ts';
import './PopUp.css';

interface PopUpProps {
  label: string;
  className: string;
  children: ReactNode;
}

/** More about what was pressed, over it; inside a `Popover.Root`. Whoever opens it with the mouse writes on where they were. */
export const PopUp = ({ label, className, children }: PopUpProps) => (
  <Popover.Portal>
    <Popover.Positioner className="PopUp-place" side="top" align="start" sideOffset={4}>
      <Popover.Popup
        ref={coverRef}
        className={`PopUp ${className}`}
        aria-label={label}
        initialFocus={how => how === 'keyboard'}
      >
        {children}
      </Popover.Popup>
    </Popover.Positioner>
  </Popover.Portal>
);

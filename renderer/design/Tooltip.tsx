import { Tooltip as Base } from '@base-ui/react/tooltip';
import type { ReactElement, ReactNode } from 'react';
import { coverRef } from './covers.ts';
import './Tooltip.css';

export interface TooltipProps {
  /** A few words; whatever matters must also be said elsewhere. */
  text: ReactNode;
  side?: 'top' | 'bottom' | 'left' | 'right';
  /** The one element that it belongs to. */
  children: ReactElement;
}

/** Around the whole window: after the first one, the next come without a wait. */
export const TooltipProvider = Base.Provider;

export const Tooltip = ({ text, side = 'bottom', children }: TooltipProps) => (
  // It may lie over the next button, and takes no press that is meant for that.
  <Base.Root disableHoverablePopup>
    <Base.Trigger render={children} />
    <Base.Portal>
      <Base.Positioner side={side} sideOffset={6} className="Tooltip-place">
        <Base.Popup ref={coverRef} className="Tooltip">
          {text}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.Root>
);

import { Menu as Base } from '@base-ui/react/menu';
import { type ReactElement, type ReactNode, useState } from 'react';
import { coverRef } from './covers.ts';
import { CheckIcon, ChevronRightIcon, type Icon } from './icons.tsx';
import { Kbd } from './Kbd.tsx';
import './Menu.css';

export interface MenuProps {
  /** The button that opens it. */
  trigger: ReactElement;
  children: ReactNode;
  side?: 'top' | 'bottom' | 'left' | 'right';
  align?: 'start' | 'center' | 'end';
  className?: string;
  /** While it is open it keeps its entries: one that comes later would move the others under the pointer. */
  isSteady?: boolean;
}

/** A menu that belongs to a button. What a right click offers is the system's own: `api.contextMenu.popup`. */
export const Menu = ({
  trigger,
  children,
  side = 'bottom',
  align = 'start',
  className = '',
  isSteady = false,
}: MenuProps) => (
  <Base.Root modal={false}>
    <Base.Trigger render={trigger} />
    <Base.Portal>
      <Base.Positioner className="Menu-place" side={side} align={align} sideOffset={4}>
        <Base.Popup ref={coverRef} className={`Menu ${className}`}>
          {isSteady ? <Steady>{children}</Steady> : children}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.Root>
);

function Steady({ children }: { children: ReactNode }) {
  const [first] = useState(children);
  return first;
}

export interface MenuItemProps {
  children: ReactNode;
  onClick(): void;
  icon?: Icon;
  shortcut?: string;
  disabled?: boolean;
  /** It takes something away for good. */
  isDanger?: boolean;
}

export const MenuItem = ({ children, onClick, icon: Icon, shortcut, disabled = false, isDanger }: MenuItemProps) => (
  <Base.Item className="Menu-item" onClick={onClick} disabled={disabled} data-danger={isDanger || undefined}>
    {Icon && <Icon />}
    <span className="Menu-label">{children}</span>
    {shortcut && <Kbd keys={shortcut} />}
  </Base.Item>
);

/** Something that is so or not, with a tick before it. */
export const MenuCheck = ({
  children,
  isOn,
  onOn,
}: {
  children: ReactNode;
  isOn: boolean;
  onOn(isOn: boolean): void;
}) => (
  <Base.CheckboxItem className="Menu-item" checked={isOn} onCheckedChange={onOn} closeOnClick>
    <span className="Menu-tick">{isOn && <CheckIcon />}</span>
    <span className="Menu-label">{children}</span>
  </Base.CheckboxItem>
);

/** Rows that belong together, behind one. */
export const SubMenu = ({ label, children }: { label: ReactNode; children: ReactNode }) => (
  <Base.SubmenuRoot>
    <Base.SubmenuTrigger className="Menu-item">
      <span className="Menu-label">{label}</span>
      <ChevronRightIcon size={14} />
    </Base.SubmenuTrigger>
    <Base.Portal>
      <Base.Positioner className="Menu-place" sideOffset={0} alignOffset={-4}>
        <Base.Popup ref={coverRef} className="Menu">
          {children}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.SubmenuRoot>
);

export const MenuSeparator = () => <Base.Separator className="Menu-separator" />;

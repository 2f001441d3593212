import type { ComponentProps } from 'react';
import './IconButton.css';
import type { Icon } from './icons.tsx';
import { ariaShortcut, Kbd } from './Kbd.tsx';
import { Tooltip, type TooltipProps } from './Tooltip.tsx';

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: Icon;
  /** What it does, for the tooltip and for who cannot see it. */
  label: string;
  /** As in `CmdOrCtrl+N`, where a menu has it. */
  shortcut?: string;
  size?: 'small' | 'normal';
  side?: NonNullable<TooltipProps['side']>;
}

export function IconButton({
  icon: Icon,
  label,
  shortcut,
  size = 'normal',
  side = 'bottom',
  className,
  ...rest
}: IconButtonProps) {
  const text = shortcut ? (
    <>
      {label} <Kbd keys={shortcut} />
    </>
  ) : (
    label
  );
  return (
    <Tooltip text={text} side={side}>
      <button
        type="button"
        className={`IconButton ${className ?? ''}`}
        data-size={size}
        aria-label={label}
        aria-keyshortcuts={shortcut && ariaShortcut(shortcut)}
        {...rest}
      >
        <Icon />
      </button>
    </Tooltip>
  );
}

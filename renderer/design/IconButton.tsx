import type { ComponentProps } from 'react';
import './IconButton.css';
import type { Icon } from './icons.tsx';
import { ariaShortcut, Kbd, shortcutText } from './Kbd.tsx';
import { Tooltip, type TooltipProps } from './Tooltip.tsx';

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: Icon;
  /** What it does, for the tooltip and for who cannot see it. */
  label: string;
  /** As in `CmdOrCtrl+N`, where a menu has it. */
  shortcut?: string;
  size?: 'small' | 'normal';
  side?: NonNullable<TooltipProps['side']>;
  /** Beside a native view, which would cover a tooltip: the system shows the label instead. */
  isByView?: boolean;
  /** A dot for what it leads to: the person's turn, or something new. The label says it, too. */
  mark?: 'turn' | 'new' | undefined;
}

export function IconButton({
  icon: Icon,
  label,
  shortcut,
  size = 'normal',
  side = 'bottom',
  isByView = false,
  mark,
  className,
  ...rest
}: IconButtonProps) {
  const button = (
    <button
      type="button"
      className={`IconButton ${className ?? ''}`}
      data-size={size}
      aria-label={label}
      aria-keyshortcuts={shortcut && ariaShortcut(shortcut)}
      title={isByView ? [label, shortcut && `(${shortcutText(shortcut)})`].filter(Boolean).join(' ') : undefined}
      {...rest}
    >
      <Icon />
      {mark && <i className="IconButton-mark" data-mark={mark} />}
    </button>
  );
  if (isByView) return button;
  const text = shortcut ? (
    <>
      {label} <Kbd keys={shortcut} />
    </>
  ) : (
    label
  );
  return (
    <Tooltip text={text} side={side}>
      {button}
    </Tooltip>
  );
}

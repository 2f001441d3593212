import { type ComponentProps, createContext, type ReactNode, useContext } from 'react';
import './Button.css';
import type { Icon } from './icons.tsx';
import { Spinner } from './Spinner.tsx';

export interface ButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  children: ReactNode;
  /** `primary`: the one thing to do here. `quiet`: only words until the pointer is over them. */
  kind?: 'primary' | 'plain' | 'quiet' | 'danger';
  size?: 'small' | 'normal' | 'large';
  icon?: Icon;
  /** Under way: it keeps its place and its width, and cannot be pressed again. */
  busy?: boolean;
}

/** The id of what the buttons are about, such as the title of their row: “View” alone doesn't say what. */
export const ButtonsAbout = createContext<string | undefined>(undefined);

export function Button({
  children,
  kind = 'plain',
  size = 'normal',
  icon: Icon,
  busy = false,
  className,
  onClick,
  ...rest
}: ButtonProps) {
  const about = useContext(ButtonsAbout);
  return (
    <button
      type="button"
      className={`Button ${className ?? ''}`}
      data-kind={kind}
      data-size={size}
      aria-busy={busy || undefined}
      // Not `disabled`: that would take the focus away from who pressed it.
      aria-disabled={busy || undefined}
      aria-describedby={rest['aria-label'] ? undefined : about}
      onClick={busy ? event => event.preventDefault() : onClick}
      {...rest}
    >
      {busy && (
        <span className="Button-busy">
          <Spinner />
        </span>
      )}
      <span className="Button-content">
        {Icon && <Icon />}
        {children}
      </span>
    </button>
  );
}

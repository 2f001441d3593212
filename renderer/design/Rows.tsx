import type { ReactNode } from 'react';
import { ChevronRightIcon, type Icon } from './icons.tsx';
import './Rows.css';
import { stepThrough } from './stepThrough.ts';

/** The one list of things: each is a row, with what can be done about it at its end. */
export const Rows = ({ label, children }: { label?: string; children: ReactNode }) => (
  <ul className="Rows" aria-label={label} onKeyDown={event => stepThrough(event, '.Row-press')}>
    {children}
  </ul>
);

export interface RowProps {
  icon?: Icon;
  /** What it is; one line, like what is said about it. */
  title: ReactNode;
  about?: ReactNode;
  /** In short at its end, such as a time or a state. */
  end?: ReactNode;
  /** What the whole row does. Without it nothing happens on a press. */
  onPress?(): void;
  /** It opens something that then stands below or beside: the arrow shows which of the two states it is in. */
  isOpen?: boolean;
  /** `turn`: it waits for the person. `new`: nobody has looked at it yet. `off`: it rests. */
  is?: 'turn' | 'new' | 'off';
  isThin?: boolean;
  /** Buttons of its own, a switch or a menu. */
  children?: ReactNode;
}

export function Row({ icon: Icon, title, about, end, onPress, isOpen, is, isThin, children }: RowProps) {
  const words = (
    <>
      <span className="Row-title">{title}</span>
      {about && <span className="Row-about">{about}</span>}
    </>
  );
  return (
    <li className="Row" data-is={is} data-thin={isThin || undefined}>
      {Icon && <Icon />}
      {onPress ? (
        <button type="button" className="Row-words Row-press" aria-expanded={isOpen} onClick={onPress}>
          {words}
        </button>
      ) : (
        <div className="Row-words">{words}</div>
      )}
      {end && <span className="Row-end">{end}</span>}
      {children && <div className="Row-actions">{children}</div>}
      {isOpen !== undefined && <ChevronRightIcon size={14} className="Row-arrow" />}
    </li>
  );
}

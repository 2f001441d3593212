import { type ReactNode, useId, useState } from 'react';
import { ButtonsAbout } from './Button.tsx';
import { ChevronRightIcon, type Icon } from './icons.tsx';
import './Rows.css';
import { stepThrough } from './stepThrough.ts';

export interface RowsProps {
  label?: string;
  /** What the rows say explains something, so none of it is cut off. */
  isWhole?: boolean;
  children: ReactNode;
}

/** The one list of things: each is a row, with what can be done about it at its end. */
export const Rows = ({ label, isWhole, children }: RowsProps) => (
  <ul
    className="Rows"
    aria-label={label}
    data-whole={isWhole || undefined}
    onKeyDown={event => stepThrough(event, '.Row-press')}
  >
    {children}
  </ul>
);

export interface RowProps {
  icon?: Icon | undefined;
  /** What stands for it in place of an icon, such as a face. */
  mark?: ReactNode;
  /** What it is; one line, like what is said about it. */
  title: ReactNode;
  about?: ReactNode;
  /** What is said about it needs the person's attention. */
  isTrouble?: boolean;
  /** In short at its end, such as a time or a state. */
  end?: ReactNode;
  /** What the whole row does. Without it nothing happens on a press. */
  onPress?(): void;
  /** It opens something that then stands below: the arrow shows which of the two states it is in. */
  isOpen?: boolean;
  /** It leads to a page of its own. */
  leads?: boolean;
  /** The pane shows it. */
  isShown?: boolean;
  /** `turn`: it waits for the person. `new`: nobody has looked at it yet. `off`: it rests. */
  is?: 'turn' | 'new' | 'off' | undefined;
  isThin?: boolean;
  /** What was pressed there is on its way. */
  isBusy?: boolean;
  /** Buttons of its own, a switch or a menu. */
  children?: ReactNode;
  below?: ReactNode;
}

export function Row(props: RowProps) {
  const { icon: Icon, mark, title, about, isTrouble, end, onPress, isOpen, leads, isShown, is, isThin, isBusy } = props;
  const endId = useId();
  const titleId = useId();
  const words = (
    <>
      <span className="Row-title" id={titleId}>
        {title}
      </span>
      {about && (
        <>
          {' '}
          <span className="Row-about" data-trouble={isTrouble || undefined}>
            {about}
          </span>
        </>
      )}
    </>
  );
  return (
    <li aria-busy={isBusy || undefined}>
      <div className="Row" data-is={is} data-thin={isThin || undefined} data-shown={isShown || undefined}>
        {Icon ? <Icon /> : mark}
        {onPress ? (
          <button
            type="button"
            className="Row-words Row-press"
            aria-expanded={isOpen}
            aria-describedby={end ? endId : undefined}
            onClick={onPress}
          >
            {words}
          </button>
        ) : (
          <div className="Row-words">{words}</div>
        )}
        {end && (
          <span className="Row-end" id={endId}>
            {end}
          </span>
        )}
        {props.children && (
          <div className="Row-actions">
            <ButtonsAbout value={titleId}>{props.children}</ButtonsAbout>
          </div>
        )}
        {(leads || isOpen !== undefined) && <ChevronRightIcon size={14} className="Row-arrow" />}
      </div>
      {props.below && (
        <div className="Row-below" data-in={Icon ? '' : undefined}>
          {props.below}
        </div>
      )}
    </li>
  );
}

/** One that opens what belongs to it, in its place. */
export function OpeningRow({ children, ...row }: Omit<RowProps, 'onPress' | 'isOpen' | 'leads' | 'below'>) {
  const [isOpen, setOpen] = useState(false);
  return <Row {...row} isOpen={isOpen} onPress={() => setOpen(!isOpen)} below={isOpen && children} />;
}

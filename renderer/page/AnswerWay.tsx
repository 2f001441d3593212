import type { ReactNode } from 'react';
import type { Icon } from '../design/icons.tsx';
import './AnswerWay.css';

export interface AnswerWayProps {
  icon: Icon;
  children: ReactNode;
  onClick(): void;
}

/** Under an answer, to what belongs to it in the pane. Several stand beside each other. */
export const AnswerWay = ({ icon: Icon, children, onClick }: AnswerWayProps) => (
  <button type="button" className="AnswerWay" onClick={onClick}>
    <Icon size={14} />
    {children}
  </button>
);

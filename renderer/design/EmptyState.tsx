import type { ReactNode } from 'react';
import './EmptyState.css';

export interface EmptyStateProps {
  title: string;
  children?: ReactNode;
  /** The one thing to do. */
  action?: ReactNode;
}

export const EmptyState = ({ title, children, action }: EmptyStateProps) => (
  <div className="EmptyState">
    <h2>{title}</h2>
    {children && <p>{children}</p>}
    {action}
  </div>
);

import type { ReactNode } from 'react';
import './Card.css';

export interface CardProps {
  title?: string;
  about?: ReactNode;
  children: ReactNode;
}

/** Things that belong together, as one group of settings does. */
export const Card = ({ title, about, children }: CardProps) => (
  <section className="Card">
    {title && <h2 className="Card-title">{title}</h2>}
    {about && <p className="Card-about">{about}</p>}
    <div className="Card-body">{children}</div>
  </section>
);

export interface CardRowProps {
  label: string;
  about?: ReactNode;
  /** What changes it, at the end of the line. */
  children: ReactNode;
}

export const CardRow = ({ label, about, children }: CardRowProps) => (
  <div className="Card-row">
    <div className="Card-words">
      <div>{label}</div>
      {about && <div className="Card-detail">{about}</div>}
    </div>
    {children}
  </div>
);

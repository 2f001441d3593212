import type { ReactNode } from 'react';
import './Card.css';

export interface CardProps {
  title?: string;
  about?: ReactNode;
  children: ReactNode;
}

/** Things that belong together, as one group of settings does. */
export const Section = ({ title, about, children }: CardProps) => (
  <section className="Card">
    {title && <h2 className="Card-title">{title}</h2>}
    {about && <p className="Card-about">{about}</p>}
    {children}
  </section>
);

/** One that isn't only a list. */
export const Card = ({ children, ...head }: CardProps) => (
  <Section {...head}>
    <div className="Card-body">{children}</div>
  </Section>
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

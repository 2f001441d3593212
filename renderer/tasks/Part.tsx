import type { ReactNode } from 'react';
import './Part.css';

/** A list of the page under its heading, with what concerns all of it. */
export const Part = ({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) => (
  <section className="TasksPart">
    <div className="TasksPart-head">
      <h2>{title}</h2>
      {action}
    </div>
    {children}
  </section>
);

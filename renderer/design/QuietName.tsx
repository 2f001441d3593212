import type { ReactNode } from 'react';
import type { Icon } from './icons.tsx';
import './QuietName.css';

export interface QuietNameProps {
  icon: Icon;
  /** What the name means, in a sentence. */
  about: string;
  children: ReactNode;
}

/** A name that says where something happens, beside what is used there. */
export const QuietName = ({ icon: Icon, about, children }: QuietNameProps) => (
  <span className="QuietName" role="img" aria-label={about} title={about}>
    <Icon size={14} />
    {children}
  </span>
);

import type { ReactNode } from 'react';
import { AlertIcon, CheckIcon, type Icon, InfoIcon } from './icons.tsx';
import './Notice.css';

const ICONS = { info: InfoIcon, good: CheckIcon, warning: AlertIcon, error: AlertIcon } as const;

export interface NoticeProps {
  kind?: keyof typeof ICONS;
  icon?: Icon;
  /** What happened, and what to do about it. */
  children: ReactNode;
  /** Small, beside the explanation, for who has to tell it to support. */
  code?: string | null | undefined;
  /** A button that does it. */
  action?: ReactNode;
}

export function Notice({ kind = 'info', icon, children, code, action }: NoticeProps) {
  const Icon = icon ?? ICONS[kind];
  return (
    <div className="Notice" data-kind={kind} role={kind === 'error' ? 'alert' : 'status'}>
      <div className="Notice-text">
        <Icon className="Notice-icon" />
        {children}
        {code && <code className="Notice-code">{code}</code>}
      </div>
      {action}
    </div>
  );
}

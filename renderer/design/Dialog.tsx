import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { ButtonsAbout } from './Button.tsx';
import { coverRef } from './covers.ts';
import './Dialog.css';
import { IconButton } from './IconButton.tsx';
import { CloseIcon } from './icons.tsx';

export interface DialogProps {
  open: boolean;
  onClose(): void;
  title: string;
  /** One sentence under the title. */
  about?: ReactNode;
  children?: ReactNode;
  /** The buttons, the one for what was asked last. */
  actions?: ReactNode;
  width?: number;
  /** The person writes in it: a press beside it throws nothing away. */
  isWritten?: boolean;
}

/** For what needs more than a yes or no: plain questions are the system's, `api.dialog.confirmChoice`. */
export function Dialog({
  open,
  onClose,
  title,
  about,
  children,
  actions,
  width = 480,
  isWritten = false,
}: DialogProps) {
  const t = useWords(commonWords);
  return (
    <Base.Root open={open} onOpenChange={next => !next && onClose()} disablePointerDismissal={isWritten}>
      <Base.Portal>
        <Base.Backdrop ref={coverRef} className="Dialog-scrim" />
        {/* Without this the focus would go to whatever had it some time before, once what opened it is gone. */}
        <Base.Popup className="Dialog" style={{ width }} finalFocus={false}>
          <Base.Title className="Dialog-title">{title}</Base.Title>
          {about && <Base.Description className="Dialog-about">{about}</Base.Description>}
          {/* It may belong to a row, whose name says nothing of these buttons. */}
          <ButtonsAbout value={undefined}>
            {children && <div className="Dialog-body">{children}</div>}
            {actions && <footer className="Dialog-actions">{actions}</footer>}
          </ButtonsAbout>
          {/* Last, so that the first field or button of the dialog gets the focus. */}
          <IconButton className="Dialog-close" icon={CloseIcon} label={t.close} size="small" onClick={onClose} />
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  );
}

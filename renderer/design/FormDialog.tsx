import { type ReactNode, useId, useState } from 'react';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { Button } from './Button.tsx';
import { Dialog, type DialogProps } from './Dialog.tsx';

export interface FormDialogProps extends Pick<DialogProps, 'onClose' | 'title' | 'about' | 'width'> {
  open?: boolean;
  /** Of the form. */
  className?: string;
  /** On the button that sends it: “Save” unless it says something else. */
  verb?: string;
  /** Whether all is there that it needs. */
  isWhole: boolean;
  /** Until it is over, nothing can be sent again. */
  onSend(): Promise<unknown>;
  children: ReactNode;
}

/** A dialog with fields, sent by its button or by Enter. */
export function FormDialog(props: FormDialogProps) {
  const { open = true, className, verb, isWhole, onSend, children, ...dialog } = props;
  const common = useWords(commonWords);
  const formId = useId();
  const [isSending, setSending] = useState(false);
  return (
    <Dialog
      {...dialog}
      isWritten
      open={open}
      actions={
        <>
          <Button onClick={dialog.onClose}>{common.cancel}</Button>
          <Button kind="primary" type="submit" form={formId} busy={isSending} disabled={!isWhole}>
            {verb ?? common.save}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className={className}
        onSubmit={async event => {
          event.preventDefault();
          setSending(true);
          await onSend().finally(() => setSending(false));
        }}
      >
        {children}
      </form>
    </Dialog>
  );
}

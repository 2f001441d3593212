import { type ReactNode, useId } from 'react';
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
  isBusy: boolean;
  onSend(): void;
  children: ReactNode;
}

/** A dialog with fields, sent by its button or by Enter. */
export function FormDialog(props: FormDialogProps) {
  const { open = true, className, verb, isWhole, isBusy, onSend, children, ...dialog } = props;
  const common = useWords(commonWords);
  const formId = useId();
  return (
    <Dialog
      {...dialog}
      open={open}
      actions={
        <>
          <Button onClick={dialog.onClose}>{common.cancel}</Button>
          <Button kind="primary" type="submit" form={formId} busy={isBusy} disabled={!isWhole}>
            {verb ?? common.save}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className={className}
        onSubmit={event => {
          event.preventDefault();
          onSend();
        }}
      >
        {children}
      </form>
    </Dialog>
  );
}

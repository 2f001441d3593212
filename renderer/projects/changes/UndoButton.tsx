import { Button, type ButtonProps } from '../../design/Button.tsx';
import { useWords } from '../../words/useWords.ts';
import { changeWords } from './changeWords.ts';
import './UndoButton.css';

export interface UndoButtonProps extends Pick<ButtonProps, 'kind' | 'children'> {
  /** For who cannot see where it stands. */
  label?: string;
  isBusy: boolean;
  isUndone: boolean;
  onPress(): void;
}

/** Says “Undone” afterwards, in the same place: whoever has pressed it keeps the focus. */
export function UndoButton({ kind, label, isBusy, isUndone, onPress, children }: UndoButtonProps) {
  const t = useWords(changeWords);
  return (
    <Button
      size="small"
      {...(kind && { kind })}
      className="UndoButton"
      busy={isBusy && !isUndone}
      aria-label={isUndone ? undefined : label}
      aria-disabled={isBusy || isUndone || undefined}
      onClick={() => !(isBusy || isUndone) && onPress()}
    >
      {isUndone ? t.reverted : children}
    </Button>
  );
}

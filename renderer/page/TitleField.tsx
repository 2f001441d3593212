import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { openerNow } from '../design/openerNow.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './TitleField.css';

export interface TitleFieldProps {
  title: string;
  /** Null leaves it as it is. `isByKey`: they go on where they were, and not where they have pressed. */
  onDone(title: string | null, isByKey: boolean): void;
}

/** The title of a chat while it is written, where the title stands else. */
export function TitleField({ title, onDone }: TitleFieldProps) {
  const t = useWords(frameWords);
  const [value, setValue] = useState(title);
  const field = useRef<HTMLInputElement>(null);
  const before = useRef<HTMLElement>(null);
  useEffect(() => {
    before.current = openerNow();
    field.current?.select();
  }, []);
  const isDone = useRef(false);
  const finish = (next: string | null, isByKey: boolean) => {
    // Leaving the field by a key also takes the focus from it, which would finish a second time.
    if (isDone.current) return;
    isDone.current = true;
    onDone(next?.trim() && next.trim() !== title ? next.trim() : null, isByKey);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    // While an input method composes a word, its keys are its own.
    if (event.nativeEvent.isComposing) return;
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    // What gets the focus next would take the key for its own.
    event.preventDefault();
    finish(event.key === 'Enter' ? value : null, true);
    before.current?.focus({ preventScroll: true });
  };
  return (
    <input
      ref={field}
      className="TitleField"
      aria-label={t.title}
      value={value}
      maxLength={200}
      onChange={event => setValue(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => finish(value, false)}
    />
  );
}

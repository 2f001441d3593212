import { useId } from 'react';
import { Lines } from './Lines.tsx';
import './TextArea.css';

export interface TextAreaProps {
  label: string;
  value: string;
  rows: number;
  maxLength?: number;
  onValue(value: string): void;
}

/** A field for more than a line, looking as the others in its form do. */
export function TextArea({ label, onValue, ...rest }: TextAreaProps) {
  const id = useId();
  return (
    <label htmlFor={id} className="TextArea">
      {label}
      <Lines id={id} {...rest} onChange={event => onValue(event.target.value)} />
    </label>
  );
}

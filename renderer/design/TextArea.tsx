import './TextArea.css';

export interface TextAreaProps {
  label: string;
  value: string;
  rows: number;
  maxLength?: number;
  onValue(value: string): void;
}

/** A field for more than a line, looking as the others in its form do. */
export const TextArea = ({ label, onValue, ...rest }: TextAreaProps) => (
  <label className="TextArea">
    {label}
    <textarea {...rest} onChange={event => onValue(event.target.value)} />
  </label>
);

import { type ComponentProps, type ReactNode, useId } from 'react';
import './TextField.css';

export interface TextFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'id'> {
  label: string;
  value: string;
  onValue(value: string): void;
  /** What is expected, before anything is wrong. */
  hint?: ReactNode;
  /** What is wrong and how to mend it; it takes the hint's place. */
  error?: string | null | undefined;
  /** Where the label would only repeat what stands around it. */
  hideLabel?: boolean;
  /** At the end of the field, as the eye of a password. */
  end?: ReactNode;
}

export function TextField(props: TextFieldProps) {
  const { label, value, onValue, hint, error, hideLabel = false, end, className = '', ...rest } = props;
  const id = useId();
  const about = error || hint;
  return (
    <div className="TextField">
      <label htmlFor={id} className={hideLabel ? 'Unseen' : 'TextField-label'}>
        {label}
      </label>
      <div className="TextField-box" data-error={error ? '' : undefined}>
        <input
          id={id}
          className={`TextField-input ${className}`}
          value={value}
          onChange={event => onValue(event.target.value)}
          aria-invalid={error ? true : undefined}
          aria-describedby={about ? `${id}-about` : undefined}
          {...rest}
        />
        {end}
      </div>
      {about && (
        <p
          // What was there before and changes is said by no screen reader.
          key={error ? 'error' : 'hint'}
          id={`${id}-about`}
          className="TextField-about"
          data-error={error ? '' : undefined}
          role={error ? 'alert' : undefined}
        >
          {about}
        </p>
      )}
    </div>
  );
}

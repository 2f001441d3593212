import { useState } from 'react';
import type { UiFormField, UiFormSpec } from '../../../../core-adapter/ui-components/specs/formSpec.ts';
import { UI_COMPONENT_V11_READ_LIMITS } from '../../../../core-contracts/ui-components/limits.ts';
import { UI_EXPR_V1_NAME_PATTERN } from '../../../../core-contracts/ui-components/values.ts';
import { either, map } from '../../../../shared/reading/read.ts';
import { bool, text } from '../../../../shared/reading/values.ts';
import { Button } from '../../../design/Button.tsx';
import { Select } from '../../../design/Select.tsx';
import { Switch } from '../../../design/Switch.tsx';
import { TextField } from '../../../design/TextField.tsx';
import { type Spoken, useWords } from '../../../words/useWords.ts';
import { type FollowupValues, useAbout, useFollowup, useSendWords, useSetValue } from '../parts/about.tsx';
import { componentWords } from '../parts/componentWords.ts';
import { SendNote } from '../parts/SendNote.tsx';
import { typedNumber } from '../parts/typedNumber.ts';
import type { BodyProps } from './SpecBody.tsx';
import './Controls.css';

type Entered = Readonly<Record<string, string | boolean>>;
const readEntered = map(text(), either(bool, text(undefined, 0)));
const { followupValueChars: MOST_CHARS } = UI_COMPONENT_V11_READ_LIMITS;

function initialOf({ type, default: initial, enum: choices }: UiFormField): string | boolean {
  if (type === 'boolean' && !choices) return initial === true;
  return initial === null ? '' : String(initial);
}

/** What is wrong with an entry; null when nothing is. */
function problemOf(field: UiFormField, value: string | boolean, t: Spoken<typeof componentWords>): string | null {
  const { type, required, enum: choices, minimum, maximum, minLength, maxLength } = field;
  if (typeof value === 'boolean') return null;
  if (value.trim() === '') return required ? t.needed : null;
  if (choices) return null;
  if (type === 'string') {
    if (minLength !== null && value.length < minLength) return t.longer(minLength);
    const most = Math.min(maxLength ?? MOST_CHARS, MOST_CHARS);
    return value.length > most ? t.shorter(most) : null;
  }
  const number = typedNumber(value);
  if (!Number.isFinite(number)) return t.number;
  if (type === 'integer' && !Number.isInteger(number)) return t.whole;
  if (minimum !== null && number < minimum) return t.atLeast(minimum);
  return maximum !== null && number > maximum ? t.atMost(maximum) : null;
}

function enteredValue({ type }: UiFormField, entered: string | boolean): string | number | boolean {
  // What was left open is no zero.
  if (typeof entered === 'boolean' || type === 'string' || entered.trim() === '') return entered;
  if (type === 'boolean') return entered === 'true';
  // The choices of a number may be words.
  const number = typedNumber(entered);
  return Number.isFinite(number) ? number : entered;
}

/** Names that an action can take; a field with another one goes by its place. */
const nameOf = ({ key }: UiFormField, at: number) => (UI_EXPR_V1_NAME_PATTERN.test(key) ? key : `field_${at + 1}`); // assumed

const labelOf = ({ title, key }: UiFormField) => title ?? key;
function shownValue(entered: string | boolean, t: Spoken<typeof componentWords>): string {
  if (typeof entered === 'boolean') return entered ? t.yes : t.no;
  return entered.trim() || '—';
}

export function FormBody({ spec: { title, fields, submitActionIndex } }: BodyProps<UiFormSpec>) {
  const t = useWords(componentWords);
  const [entered, setEntered] = useSetValue<Entered>('form', readEntered, {});
  const [isTried, setTried] = useState(false);
  const { action, isReady, send } = useFollowup(submitActionIndex);
  const { send: sendWords } = useSendWords();
  const named = useAbout().actions[submitActionIndex];
  const label = (named?.kind !== 'link' && named?.label) || t.submit;
  const of = (field: UiFormField) => (Object.hasOwn(entered, field.key) ? entered[field.key]! : initialOf(field));
  const problems = fields.map(field => problemOf(field, of(field), t));

  const submit = () => {
    setTried(true);
    if (problems.some(Boolean)) return;
    if (action) {
      const values = fields.map((field, at) => [nameOf(field, at), enteredValue(field, of(field))] as const);
      return send(Object.fromEntries(values) as FollowupValues);
    }
    // Without words of its own for the message, the form sends what stands in it.
    const lines = fields.map(field => `${labelOf(field)}: ${shownValue(of(field), t)}`);
    sendWords([...(title ? [title] : []), ...lines].join('\n'));
  };
  return (
    <form
      className="Component-box Controls"
      onSubmit={event => {
        event.preventDefault();
        submit();
      }}
    >
      {title && <h3>{title}</h3>}
      {fields.map((field, at) => (
        <FormControl
          key={field.key}
          field={field}
          value={of(field)}
          error={isTried ? problems[at]! : null}
          onValue={value => setEntered({ ...entered, [field.key]: value })}
        />
      ))}
      <div className="Component-actions">
        <Button type="submit" size="small" kind="primary" disabled={!isReady}>
          {label}
        </Button>
        <SendNote isReady={isReady} />
      </div>
    </form>
  );
}

interface FormControlProps {
  field: UiFormField;
  value: string | boolean;
  error: string | null;
  onValue(value: string | boolean): void;
}

function FormControl({ field, value, error, onValue }: FormControlProps) {
  const t = useWords(componentWords);
  const { description, enum: choices, type, required } = field;
  const label = `${labelOf(field)}${required ? ' *' : ''}`;
  const words = (
    <span>
      {label}
      {(error || description) && (
        <span className="Component-note" data-error={error ? '' : undefined}>
          {error || description}
        </span>
      )}
    </span>
  );
  if (typeof value === 'boolean') {
    return (
      <div className="Controls-line">
        {words}
        <Switch label={label} checked={value} onChecked={onValue} />
      </div>
    );
  }
  if (choices || type === 'boolean') {
    const given = choices?.map(String) ?? ['true', 'false'];
    const options = given.map(one => ({ value: one, label: one }));
    return (
      <div className="Controls-line">
        {words}
        <Select label={label} value={value} options={[{ value: '', label: t.choose }, ...options]} onValue={onValue} />
      </div>
    );
  }
  return (
    <TextField
      label={label}
      value={value}
      onValue={onValue}
      hint={description}
      error={error}
      inputMode={type === 'string' ? 'text' : 'decimal'}
    />
  );
}

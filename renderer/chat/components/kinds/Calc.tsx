import { Fragment, useEffect, useMemo, useState } from 'react';
import {
  evaluateUiCalcV11,
  normalizeUiCalcInputV11,
  type UiCalcShown,
  uiCalcEvaluableV11,
} from '../../../../core-adapter/ui-components/specs/calc.ts';
import { formatUiNumberV1 } from '../../../../core-adapter/ui-components/specs/calcNumber.ts';
import type { UiCalcInput, UiCalcOutput, UiCalcSpec } from '../../../../core-adapter/ui-components/specs/calcSpec.ts';
import { map } from '../../../../shared/reading/read.ts';
import { number, text } from '../../../../shared/reading/values.ts';
import { Button } from '../../../design/Button.tsx';
import { Select } from '../../../design/Select.tsx';
import { Switch } from '../../../design/Switch.tsx';
import { useLanguage, useWords } from '../../../words/useWords.ts';
import { useFollowup, useSetValue } from '../parts/about.tsx';
import { cellText } from '../parts/cells.ts';
import { componentWords } from '../parts/componentWords.ts';
import { SendNote } from '../parts/SendNote.tsx';
import { typedNumber } from '../parts/typedNumber.ts';
import { Chart } from './Chart.tsx';
import type { BodyProps } from './SpecBody.tsx';
import './Controls.css';
import './Table.css';

const readValues = map(text(), number());
type Values = Readonly<Record<string, number>>;

export function CalcBody({ spec, fallback }: BodyProps<UiCalcSpec>) {
  const isEvaluable = useMemo(() => uiCalcEvaluableV11(spec), [spec]);
  return isEvaluable ? <Calculator spec={spec} /> : fallback;
}

function Calculator({ spec }: { spec: UiCalcSpec }) {
  const [values, setValues] = useSetValue<Values>('values', readValues, {});
  const result = useMemo(() => evaluateUiCalcV11(spec, values), [spec, values]);
  const { action, isReady, send } = useFollowup(spec.followupActionIndex);
  const { copyText } = result;
  const sendValues = () => {
    const known = Object.entries(result.values).filter((entry): entry is [string, number] => entry[1] !== null);
    send(Object.fromEntries(known), new Map(spec.derived?.map(({ id, format }) => [id, format])));
  };
  return (
    <div className="Component-box Controls">
      {spec.inputs.map(input => (
        <CalcControl
          key={input.id}
          input={input}
          value={result.values[input.id]!}
          onValue={value => setValues({ ...values, [input.id]: value })}
        />
      ))}
      {spec.derived && spec.derived.length > 0 && (
        <dl className="Controls-results" aria-live="polite">
          {spec.derived.map(({ id, label, format, unit }) => (
            <Fragment key={id}>
              <dt>{label}</dt>
              <dd>
                {formatUiNumberV1(result.values[id] ?? null, format)}
                {unit && ` ${unit}`}
              </dd>
            </Fragment>
          ))}
        </dl>
      )}
      {spec.outputs.map((output, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change their order.
        <CalcOutput key={at} output={output} shown={result.outputs[at]!} />
      ))}
      {(action || (spec.copy && copyText)) && (
        <div className="Component-actions">
          {spec.copy && copyText && <CopyText label={spec.copy.label} text={copyText} />}
          {action && (
            <>
              <Button size="small" kind="primary" disabled={!isReady} onClick={sendValues}>
                {action.label}
              </Button>
              <SendNote isReady={isReady} />
            </>
          )}
        </div>
      )}
    </div>
  );
}

const COPIED_MS = 1_500;

function CopyText({ label, text: copied }: { label: string; text: string }) {
  const t = useWords(componentWords);
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  return (
    <Button size="small" onClick={() => void navigator.clipboard.writeText(copied).then(() => setCopied(true))}>
      {isCopied ? t.copied : label}
    </Button>
  );
}

interface CalcControlProps {
  input: UiCalcInput;
  value: number;
  onValue(value: number): void;
}

function CalcControl(props: CalcControlProps) {
  const { input, value, onValue } = props;
  const { kind, label, options = [], min, max, step, unit } = input;
  if (kind === 'toggle') {
    return (
      <div className="Controls-line">
        <span>{label}</span>
        <Switch label={label} checked={value !== 0} onChecked={checked => onValue(Number(checked))} />
      </div>
    );
  }
  if (kind === 'select') {
    const shown = options.map(option => ({ value: String(option.value), label: option.label }));
    return (
      <div className="Controls-line">
        <span>{label}</span>
        <Select label={label} value={String(value)} options={shown} onValue={chosen => onValue(Number(chosen))} />
      </div>
    );
  }
  if (kind === 'slider') {
    return (
      <label className="Controls-line">
        <span>{label}</span>
        <input
          type="range"
          min={min}
          max={max}
          step={step ?? 'any'}
          value={value}
          onChange={event => onValue(event.target.valueAsNumber)}
        />
        <output className="Controls-value">
          {formatUiNumberV1(value)}
          {unit && ` ${unit}`}
        </output>
      </label>
    );
  }
  return <NumberControl {...props} />;
}

/** A number that is typed, and for a stepper also counted up and down. It is judged once it is complete. */
function NumberControl({ input, value, onValue }: CalcControlProps) {
  const t = useWords(componentWords);
  const { label, unit, kind, step = 1 } = input;
  const [typed, setTyped] = useState<string | null>(null);
  const set = (raw: number) => onValue(normalizeUiCalcInputV11(input, raw));
  const leave = () => {
    const entered = typedNumber(typed ?? '');
    if (Number.isFinite(entered)) set(entered);
    setTyped(null);
  };
  return (
    <div className="Controls-line">
      <span>{label}</span>
      <span className="Controls-number">
        {kind === 'stepper' && (
          <Button size="small" aria-label={t.less(label)} onClick={() => set(value - step)}>
            −
          </Button>
        )}
        <input
          aria-label={label}
          inputMode="decimal"
          value={typed ?? String(value)}
          onChange={event => {
            const { value: words } = event.target;
            setTyped(words);
            // What is computed follows at once, as soon as it is a number within its bounds.
            const entered = typedNumber(words);
            if (Number.isFinite(entered) && normalizeUiCalcInputV11(input, entered) === entered) onValue(entered);
          }}
          onBlur={leave}
          onKeyDown={event => {
            if (event.key === 'Enter') leave();
            if (kind !== 'stepper' || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
            event.preventDefault();
            setTyped(null);
            set(value + (event.key === 'ArrowUp' ? step : -step));
          }}
        />
        {kind === 'stepper' && (
          <Button size="small" aria-label={t.more(label)} onClick={() => set(value + step)}>
            +
          </Button>
        )}
        {unit && <span className="Controls-unit">{unit}</span>}
      </span>
    </div>
  );
}

function CalcOutput({ output, shown }: { output: UiCalcOutput; shown: UiCalcShown }) {
  const title = 'title' in output ? output.title : undefined;
  return (
    <section>
      {title && <h3>{title}</h3>}
      {shown.kind === 'text' && <p className="Controls-text">{shown.text}</p>}
      {shown.kind === 'list' && (
        <ul className="Controls-list">
          {shown.lines.map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name.
            <li key={at}>{line}</li>
          ))}
        </ul>
      )}
      {shown.kind === 'chart' && 'vegaLite' in output && (
        <Chart
          plan={output.vegaLite}
          rows={shown.rows}
          fallback={<CalcTable columns={output.columns} rows={shown.rows} />}
        />
      )}
      {shown.kind === 'table' && 'columns' in output && <CalcTable columns={output.columns} rows={shown.rows} />}
    </section>
  );
}

type Columns = Extract<UiCalcOutput, { kind: 'table' }>['columns'];

function CalcTable({
  columns,
  rows,
}: {
  columns: Columns;
  rows: readonly Readonly<Record<string, never>>[] | readonly object[];
}) {
  const t = useWords(componentWords);
  const language = useLanguage();
  const isNumber = (key: string) => rows.some(row => typeof (row as Record<string, unknown>)[key] === 'number');
  return (
    <section className="DataTable" aria-label={t.component}>
      <table>
        <thead>
          <tr>
            {columns.map(({ key, label, unit, align }) => (
              <th key={key} scope="col" data-align={align ?? (isNumber(key) ? 'right' : undefined)}>
                {unit ? `${label} (${unit})` : label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the rows keep their order.
            <tr key={at}>
              {columns.map(({ key, format, align }) => (
                <td key={key} data-align={align ?? (isNumber(key) ? 'right' : undefined)}>
                  {cellText((row as Record<string, never>)[key], { type: 'text', format: format ?? null }, language)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  );
}

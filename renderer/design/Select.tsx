import { Select as Base } from '@base-ui/react/select';
import { coverRef } from './covers.ts';
import { CheckIcon, ChevronUpDownIcon } from './icons.tsx';
import './Menu.css';
import './Select.css';
import './TextField.css';

export interface SelectOption<V extends string> {
  value: V;
  label: string;
  /** A second, quiet line. */
  detail?: string;
  disabled?: boolean;
}

export interface SelectProps<V extends string> {
  label: string;
  value: V;
  options: readonly SelectOption<V>[];
  onValue(value: V): void;
  disabled?: boolean;
}

/** Its label is for who cannot see what stands beside it. */
export const Select = <V extends string>({ label, value, options, onValue, disabled = false }: SelectProps<V>) => (
  <Base.Root
    items={options}
    value={value}
    onValueChange={chosen => chosen !== null && onValue(chosen as V)}
    disabled={disabled}
    modal={false}
  >
    <Base.Trigger className="Select" aria-label={label}>
      <Base.Value className="Select-value" />
      <ChevronUpDownIcon />
    </Base.Trigger>
    <Base.Portal>
      <Base.Positioner className="Menu-place" sideOffset={4} alignItemWithTrigger={false} align="end">
        <Base.Popup ref={coverRef} className="Menu Select-list">
          {options.map(option => (
            <Base.Item
              key={option.value}
              value={option.value}
              label={option.label}
              disabled={option.disabled ?? false}
              className="Menu-item"
            >
              <span className="Select-check">
                <Base.ItemIndicator>
                  <CheckIcon />
                </Base.ItemIndicator>
              </span>
              <span>
                <Base.ItemText>{option.label}</Base.ItemText>
                {option.detail && <span className="Select-detail">{option.detail}</span>}
              </span>
            </Base.Item>
          ))}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.Root>
);

/** In a form, with its label above as that of a text field. */
export const SelectField = <V extends string>(props: SelectProps<V>) => (
  <div className="SelectField">
    <span className="TextField-label">{props.label}</span>
    <Select {...props} />
  </div>
);

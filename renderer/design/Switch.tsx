import { Switch as Base } from '@base-ui/react/switch';
import './Switch.css';

export interface SwitchProps {
  label: string;
  checked: boolean;
  onChecked(checked: boolean): void;
  disabled?: boolean;
}

/** Its label is for who cannot see what stands beside it. */
export const Switch = ({ label, checked, onChecked, disabled = false }: SwitchProps) => (
  <Base.Root className="Switch" aria-label={label} checked={checked} onCheckedChange={onChecked} disabled={disabled}>
    <Base.Thumb className="Switch-thumb" />
  </Base.Root>
);

import { Menu as Base } from '@base-ui/react/menu';
import { CheckIcon } from '../../design/icons.tsx';

interface ChoiceRowProps {
  value: string;
  label: string;
  /** It can't be chosen now. */
  isAway?: boolean;
}

export const ChoiceRow = ({ value, label, isAway = false }: ChoiceRowProps) => (
  <Base.RadioItem value={value} disabled={isAway} closeOnClick className="Menu-item">
    <span className="ModelMenu-check">
      <Base.RadioItemIndicator>
        <CheckIcon />
      </Base.RadioItemIndicator>
    </span>
    <span className="Menu-label">{label}</span>
  </Base.RadioItem>
);

import { SearchIcon } from './icons.tsx';
import { TextField, type TextFieldProps } from './TextField.tsx';

/** Its words stand in it, and nowhere else. */
export const SearchField = (props: Pick<TextFieldProps, 'label' | 'value' | 'onValue'>) => (
  <TextField type="search" hideLabel placeholder={props.label} end={<SearchIcon />} {...props} />
);

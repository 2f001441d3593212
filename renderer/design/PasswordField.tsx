import { useState } from 'react';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { IconButton } from './IconButton.tsx';
import { EyeIcon, EyeOffIcon } from './icons.tsx';
import { TextField, type TextFieldProps } from './TextField.tsx';

/** `autoComplete` says which password is meant: the current one, or a new one. */
export function PasswordField(props: Omit<TextFieldProps, 'type' | 'end'>) {
  const t = useWords(commonWords);
  const [shown, setShown] = useState(false);
  return (
    <TextField
      {...props}
      type={shown ? 'text' : 'password'}
      autoCapitalize="off"
      spellCheck={false}
      end={
        <IconButton
          size="small"
          icon={shown ? EyeOffIcon : EyeIcon}
          label={shown ? t.hidePassword : t.showPassword}
          onClick={() => setShown(!shown)}
        />
      }
    />
  );
}

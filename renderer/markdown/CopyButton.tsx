import { useEffect, useState } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { CheckIcon, CopyIcon } from '../design/icons.tsx';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';

const SHOWN_MS = 1_500;

interface CopyButtonProps {
  /** Asked only when it is copied. */
  text(): string;
  label?: string;
  write?(text: string): Promise<void>;
}

const writeText = (text: string) => navigator.clipboard.writeText(text);

export function CopyButton({ text, label, write = writeText }: CopyButtonProps) {
  const t = useWords(commonWords);
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () => write(text()).then(() => setCopied(true));
  return (
    <IconButton
      size="small"
      icon={isCopied ? CheckIcon : CopyIcon}
      label={isCopied ? t.copied : (label ?? t.copy)}
      onClick={() => void copy()}
    />
  );
}

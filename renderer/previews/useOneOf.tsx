import { type ReactNode, useState } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { ArrowLeftIcon, ArrowRightIcon } from '../design/icons.tsx';

/** One of several at a time, and the tools that lead to the others. */
export function useOneOf<T>(all: readonly T[], words: { previous: string; next: string }): [T | undefined, ReactNode] {
  const [wanted, setAt] = useState(0);
  const { length } = all;
  const at = Math.min(wanted, length - 1);
  const go = (by: number) => () => setAt((at + by + length) % length);
  return [
    all[at],
    length > 1 && (
      <>
        <IconButton isByView size="small" icon={ArrowLeftIcon} label={words.previous} onClick={go(-1)} />
        <output>{`${at + 1} / ${length}`}</output>
        <IconButton isByView size="small" icon={ArrowRightIcon} label={words.next} onClick={go(1)} />
      </>
    ),
  ];
}

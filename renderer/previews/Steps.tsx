import { IconButton } from '../design/IconButton.tsx';
import { ArrowLeftIcon, ArrowRightIcon } from '../design/icons.tsx';
import './Steps.css';

type Files = readonly { file: { filePath: string } }[];

/** The one that the person has chosen, else the first. */
export const oneOf = <T extends Files[number]>(all: readonly T[], path: string | null): T | undefined =>
  all.find(({ file }) => file.filePath === path) ?? all[0];

interface StepsProps {
  all: Files;
  file: string | null;
  onFile(path: string): void;
  words: { previous: string; next: string };
}

/** Leads from one of several to the others. */
export function Steps({ all, file, onFile, words }: StepsProps) {
  const { length } = all;
  if (length < 2) return null;
  const at = all.indexOf(oneOf(all, file)!);
  const go = (by: number) => () => onFile(all[(at + by + length) % length]!.file.filePath);
  return (
    <span className="Steps">
      <IconButton isByView size="small" icon={ArrowLeftIcon} label={words.previous} onClick={go(-1)} />
      <output style={{ minWidth: `${2 * `${length}`.length + 3}ch` }}>{`${at + 1} / ${length}`}</output>
      <IconButton isByView size="small" icon={ArrowRightIcon} label={words.next} onClick={go(1)} />
    </span>
  );
}
